/** Makes a part when it is first asked for, and keeps it. */
export function onFirstUse<Part>(make: () => Promise<Part>): () => Promise<Part> {
  let part: Promise<Part> | undefined;
  return () => {
    part ??= make();
    return part;
  };
}
