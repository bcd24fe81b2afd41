/**
 * Draws a sound wave that runs into three lines of word-shaped bars with a text cursor at the end.
 * All positions are computed once, when the module loads, in the units of the 424 by 120 view box,
 * and the component only paints them.
 */
const WAVE = [6, 12, 26, 44, 30, 58, 84, 62, 38, 70, 96, 66, 40, 52, 28, 16, 22, 10, 6];
const BAR_PITCH = 10;
const MIDDLE = 60;
const TEXT_START = 212;

/** The widths of the words of each line. */
const LINES = [
  [44, 70, 28, 46],
  [62, 30, 54, 36],
  [34, 58, 30],
];
const LINE_PITCH = 20;
const WORD_GAP = 8;

/**
 * Centres each bar on `MIDDLE`: the first, 6 high, gets x 0 and y 57.
 */
const bars = WAVE.map((height, index) => ({ x: index * BAR_PITCH, y: MIDDLE - height / 2, height }));

/**
 * A word starts after the widths and gaps before it. In the first line, 212 + 44 + 8 puts the
 * second word at 264, and the fourth ends at 424, the right edge.
 */
const words = LINES.flatMap((widths, line) =>
  widths.map((width, index) => ({
    x: widths.slice(0, index).reduce((start, before) => start + before + WORD_GAP, TEXT_START),
    y: MIDDLE - 3 + (line - 1) * LINE_PITCH,
    width,
  })),
);

/**
 * Places the cursor; the fallback satisfies the type of `at`.
 */
const last = words.at(-1) ?? { x: 0, y: 0, width: 0 };

/** Speech that turns into lines of text. It takes the room that the step leaves, and gives way when there is none. */
export const VoiceToText = () => (
  <div className="relative min-h-8 flex-1">
    <div className="absolute inset-0 grid place-items-center [container-type:size]">
      <svg
        aria-hidden="true"
        viewBox="0 0 424 120"
        className="hidden w-full rtl:-scale-x-100 [@container(height>140px)]:block"
      >
        {bars.map((bar) => (
          <rect
            key={bar.x}
            {...bar}
            width="4"
            rx="2"
            className="fill-accent"
            opacity={0.35 + bar.height / 110}
          />
        ))}
        {words.map((word) => (
          <rect key={`${word.x},${word.y}`} {...word} height="6" rx="3" className="fill-border" />
        ))}
        <rect
          x={last.x + last.width + 5}
          y={last.y - 7}
          width="2"
          height="20"
          rx="1"
          className="fill-foreground"
        />
      </svg>
    </div>
  </div>
);
