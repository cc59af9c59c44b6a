/** The position of a picture behind the frame that shows the cropped part. */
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

export const INITIAL_VIEW: CropView = { zoom: 1, x: 0, y: 0, turns: 0, flipX: 1, flipY: 1 };
export const MAX_ZOOM = 6;

/**
 * Calculates which part of a picture is visible in its frame. With `canBeSmaller`, there may be gaps beside the
 * picture.
 */
export class CropCalculator {
  constructor(
    readonly picture: Size,
    readonly frame: Size,
    readonly canBeSmaller = false,
    /** Whether the whole picture is visible at first. */
    readonly startsFullyVisible = false,
  ) {}

  /** The smallest possible zoom. A wide logo needs a smaller one than other pictures. */
  get minZoom(): number {
    if (!this.canBeSmaller) return 1;
    const uprightZoom = this.fittingZoom({ ...INITIAL_VIEW, turns: 0 });
    const rotatedZoom = this.fittingZoom({ ...INITIAL_VIEW, turns: 1 });
    return Math.min(0.2, uprightZoom, rotatedZoom);
  }

  /** The initial position. A logo is visible as a whole, while a photo fills the frame. */
  initialView({ turns, flipX, flipY } = INITIAL_VIEW): CropView {
    const view = { ...INITIAL_VIEW, turns, flipX, flipY };
    const showsWholePicture = this.canBeSmaller && this.startsFullyVisible;
    return showsWholePicture ? { ...view, zoom: this.fittingZoom(view) } : view;
  }

  /** The factor between the picture's own pixels and those of the frame. */
  scale(view: CropView): number {
    return this.coveringScale(view) * view.zoom;
  }

  move(view: CropView, x: number, y: number): CropView {
    return this.limitPosition({ ...view, x: view.x + x, y: view.y + y });
  }

  /** Changes the zoom around this point, which is measured from the centre of the frame. */
  zoomTo(view: CropView, zoom: number, x = 0, y = 0): CropView {
    const newZoom = Math.min(MAX_ZOOM, Math.max(this.minZoom, zoom));
    const factor = newZoom / view.zoom;
    return this.limitPosition({
      ...view,
      zoom: newZoom,
      x: x + (view.x - x) * factor,
      y: y + (view.y - y) * factor,
    });
  }

  /** Rotates the picture by 90 degrees, to the right with 1 or to the left with -1. */
  rotate(view: CropView, direction: 1 | -1): CropView {
    return this.limitPosition({
      ...view,
      turns: (view.turns + direction + 4) % 4,
      flipX: view.flipY,
      flipY: view.flipX,
      x: -view.y * direction,
      y: view.x * direction,
    });
  }

  flip(view: CropView, axis: 'X' | 'Y'): CropView {
    if (axis === 'X') {
      return { ...view, flipX: -view.flipX as 1 | -1, x: -view.x };
    }
    return { ...view, flipY: -view.flipY as 1 | -1, y: -view.y };
  }

  /** The size of the rotated picture. A quarter turn swaps its width and height. */
  private rotatedSize({ turns }: CropView): Size {
    const { width, height } = this.picture;
    const isOnItsSide = turns % 2 !== 0;
    return isOnItsSide ? { width: height, height: width } : { width, height };
  }

  /** The scale at which the picture just covers the frame. */
  private coveringScale(view: CropView): number {
    const { width, height } = this.rotatedSize(view);
    return Math.max(this.frame.width / width, this.frame.height / height);
  }

  /** The zoom at which the whole picture fits in the frame. */
  private fittingZoom(view: CropView): number {
    const { width, height } = this.rotatedSize(view);
    const fittingScale = Math.min(this.frame.width / width, this.frame.height / height);
    return fittingScale / this.coveringScale(view);
  }

  /**
   * Moves the picture back if there would be a gap in the frame. A picture that may be smaller than the frame only has
   * to stay partly visible.
   */
  private limitPosition(view: CropView): CropView {
    const scale = this.scale(view);
    const picture = this.rotatedSize(view);
    return {
      ...view,
      x: this.limitDistance(view.x, picture.width * scale, this.frame.width),
      y: this.limitDistance(view.y, picture.height * scale, this.frame.height),
    };
  }

  /** Limits the distance between the centres of the picture and the frame in one direction. */
  private limitDistance(distance: number, pictureLength: number, frameLength: number): number {
    const visiblePart = 0.1 * frameLength;
    const maxDistance = this.canBeSmaller
      ? (pictureLength + frameLength) / 2 - visiblePart
      : Math.max(0, (pictureLength - frameLength) / 2);
    return Math.min(maxDistance, Math.max(-maxDistance, distance));
  }
}
