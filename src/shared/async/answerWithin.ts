/** The promise's answer, or `late` when it has none within the time. A failure within the time is passed on. */
export function answerWithin<Answer, Late>(
  promise: Promise<Answer>,
  milliseconds: number,
  late: Late,
): Promise<Answer | Late> {
  let timer: ReturnType<typeof setTimeout>;
  const deadline = new Promise<Late>((resolve) => {
    timer = setTimeout(() => {
      // After a halt of this process the time is up before it hears the answer that came in it
      timer = setTimeout(() => resolve(late), 0);
    }, milliseconds);
  });
  return Promise.race([promise, deadline]).finally(() => clearTimeout(timer));
}
