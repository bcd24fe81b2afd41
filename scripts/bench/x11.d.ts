// The calls of the `x11` package that only the measurements make.
declare module 'x11' {
  export interface XClient {
    GetImage(
      format: number,
      drawable: number,
      x: number,
      y: number,
      width: number,
      height: number,
      planes: number,
      done: Done<{ data: Buffer }>,
    ): void;
  }
  export interface TestExtension {
    readonly KeyPress: number;
    readonly KeyRelease: number;
    FakeInput(type: number, keycode: number, delay: number, wid: number, x: number, y: number): void;
  }
  export interface Extensions {
    xtest: TestExtension;
  }
}
