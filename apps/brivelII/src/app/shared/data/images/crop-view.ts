/** How a picture lies under the frame that cuts it. */
export interface CropView {
  /** 1 covers the frame. */
  zoom: number;
  /** From the middle of the frame to that of the picture, in pixels of the frame. */
  x: number;
  y: number;
  /** Quarters of a turn, to the right. */
  turns: number;
  /** -1 where it is mirrored. */
  flipX: 1 | -1;
  flipY: 1 | -1;
}

export interface Size {
  width: number;
  height: number;
}

export const startView: CropView = { zoom: 1, x: 0, y: 0, turns: 0, flipX: 1, flipY: 1 };
export const largestZoom = 6;

/** What happens between a picture and its frame. A `loose` picture may be smaller than the frame. */
export class Crop {
  constructor(
    readonly picture: Size,
    readonly frame: Size,
    readonly loose = false,
    /** Begins with all of the picture. */
    readonly whole = false,
  ) {}

  /** A long name as a logo needs to get smaller than others. */
  get smallestZoom(): number {
    if (!this.loose) return 1;
    return Math.min(0.2, ...[0, 1].map((turns) => this.wholeZoom({ ...startView, turns })));
  }

  /** A logo begins whole; a photo fills its frame, and may be made smaller. */
  start({ turns, flipX, flipY } = startView): CropView {
    const view = { ...startView, turns, flipX, flipY };
    return this.loose && this.whole ? { ...view, zoom: this.wholeZoom(view) } : view;
  }

  /** Pixels of the frame for each of the picture. */
  scale(view: CropView): number {
    return this.cover(view) * view.zoom;
  }

  move(view: CropView, x: number, y: number): CropView {
    return this.within({ ...view, x: view.x + x, y: view.y + y });
  }

  /** What lies at this point of the frame, seen from its middle, stays there. */
  zoomTo(view: CropView, zoom: number, x = 0, y = 0): CropView {
    const next = Math.min(largestZoom, Math.max(this.smallestZoom, zoom));
    const grown = next / view.zoom;
    return this.within({ ...view, zoom: next, x: x + (view.x - x) * grown, y: y + (view.y - y) * grown });
  }

  /** A quarter to the right, or with -1 to the left. */
  rotate(view: CropView, way: 1 | -1): CropView {
    const { x, y, flipX, flipY } = view;
    const turned = { ...view, turns: (view.turns + way + 4) % 4, flipX: flipY, flipY: flipX };
    return this.within({ ...turned, x: -y * way, y: x * way });
  }

  flip(view: CropView, axis: 'X' | 'Y'): CropView {
    return axis === 'X'
      ? { ...view, flipX: -view.flipX as 1 | -1, x: -view.x }
      : { ...view, flipY: -view.flipY as 1 | -1, y: -view.y };
  }

  /** The picture as it lies: a quarter of a turn swaps its sides. */
  private lying({ turns }: CropView): Size {
    const { width, height } = this.picture;
    return turns % 2 ? { width: height, height: width } : { width, height };
  }

  private cover(view: CropView): number {
    const { width, height } = this.lying(view);
    return Math.max(this.frame.width / width, this.frame.height / height);
  }

  /** With which all of the picture lies in the frame. */
  private wholeZoom(view: CropView): number {
    const { width, height } = this.lying(view);
    return Math.min(this.frame.width / width, this.frame.height / height) / this.cover(view);
  }

  /** Leaves no gap in the frame, or of a loose picture at least a corner. */
  private within(view: CropView): CropView {
    const scale = this.scale(view);
    const lying = this.lying(view);
    const reach = (picture: number, frame: number) =>
      this.loose ? (picture * scale + frame) / 2 - frame * 0.1 : Math.max(0, (picture * scale - frame) / 2);
    const hold = (value: number, most: number) => Math.min(most, Math.max(-most, value));
    return {
      ...view,
      x: hold(view.x, reach(lying.width, this.frame.width)),
      y: hold(view.y, reach(lying.height, this.frame.height)),
    };
  }
}
