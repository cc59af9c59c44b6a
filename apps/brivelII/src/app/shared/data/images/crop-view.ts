/** The position of a picture under its frame. */
export interface CropView {
  /** At 1, the picture just covers the frame. */
  zoom: number;
  /** The distance from the centre of the frame to the centre of the picture, in pixels of the frame. */
  x: number;
  y: number;
  /** The number of quarter turns to the right. */
  turns: number;
  /** -1 if the picture is flipped. */
  flipX: 1 | -1;
  flipY: 1 | -1;
}

export interface Size {
  width: number;
  height: number;
}

export const startView: CropView = { zoom: 1, x: 0, y: 0, turns: 0, flipX: 1, flipY: 1 };
export const largestZoom = 6;

/**
 * Calculates the position of a picture under its frame. If it is `loose`, the picture may be smaller than the frame.
 */
export class Crop {
  constructor(
    readonly picture: Size,
    readonly frame: Size,
    readonly loose = false,
    /** Whether the whole picture is visible at first. */
    readonly whole = false,
  ) {}

  /** The smallest possible zoom. A wide logo needs a smaller one than other pictures. */
  get smallestZoom(): number {
    if (!this.loose) return 1;
    return Math.min(0.2, ...[0, 1].map((turns) => this.wholeZoom({ ...startView, turns })));
  }

  /** The initial position. A logo is visible as a whole, while a photo fills the frame. */
  start({ turns, flipX, flipY } = startView): CropView {
    const view = { ...startView, turns, flipX, flipY };
    return this.loose && this.whole ? { ...view, zoom: this.wholeZoom(view) } : view;
  }

  /** The factor between the picture's own pixels and those of the frame. */
  scale(view: CropView): number {
    return this.cover(view) * view.zoom;
  }

  move(view: CropView, x: number, y: number): CropView {
    return this.within({ ...view, x: view.x + x, y: view.y + y });
  }

  /** Changes the zoom around this point, which is measured from the centre of the frame. */
  zoomTo(view: CropView, zoom: number, x = 0, y = 0): CropView {
    const next = Math.min(largestZoom, Math.max(this.smallestZoom, zoom));
    const grown = next / view.zoom;
    return this.within({ ...view, zoom: next, x: x + (view.x - x) * grown, y: y + (view.y - y) * grown });
  }

  /** Rotates the picture by 90 degrees, to the right with 1 or to the left with -1. */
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

  /** The size of the rotated picture. A quarter turn swaps its width and height. */
  private lying({ turns }: CropView): Size {
    const { width, height } = this.picture;
    return turns % 2 ? { width: height, height: width } : { width, height };
  }

  private cover(view: CropView): number {
    const { width, height } = this.lying(view);
    return Math.max(this.frame.width / width, this.frame.height / height);
  }

  /** The zoom at which the whole picture fits in the frame. */
  private wholeZoom(view: CropView): number {
    const { width, height } = this.lying(view);
    return Math.min(this.frame.width / width, this.frame.height / height) / this.cover(view);
  }

  /** Limits the position, so that there is no gap in the frame. Of a loose picture, at least a part stays visible. */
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
