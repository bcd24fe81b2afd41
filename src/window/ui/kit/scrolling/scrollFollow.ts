export type ScrollMetrics = Pick<Element, 'scrollHeight' | 'scrollTop' | 'clientHeight'>;

/** How far it can be scrolled. */
export const overflowOf = ({ scrollHeight, clientHeight }: Omit<ScrollMetrics, 'scrollTop'>): number =>
  scrollHeight - clientHeight;

/**
 * Decides whether a growing list stays at its newest line. A reader who scrolled up by hand has to come back to the
 * very bottom: being near it is where every such scroll begins.
 */
export function createScrollFollowController({
  nearBottomThreshold,
  rejoinThreshold = 1,
}: {
  nearBottomThreshold: number;
  rejoinThreshold?: number;
}) {
  let following = true;
  let reader: 'at the bottom' | 'leaving' | 'away' = 'at the bottom';

  const follow = () => {
    following = true;
    reader = 'at the bottom';
  };
  return {
    isFollowing: () => following,
    /** The reader scrolls up by hand. */
    leaveBottom(): void {
      following = false;
      reader = 'leaving';
    },
    /** Answers whether the list follows, now that it or its place has changed. */
    update(metrics: ScrollMetrics): boolean {
      const distance = overflowOf(metrics) - metrics.scrollTop;
      if (reader === 'at the bottom') following = distance <= nearBottomThreshold;
      else if (distance > rejoinThreshold) reader = 'away';
      else if (reader === 'away') follow();
      return following;
    },
    /** Goes to the newest line, wherever the reader is. */
    follow,
  };
}
