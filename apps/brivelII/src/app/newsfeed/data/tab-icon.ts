const ICON_SIZE = 64;
/** How long each frame of a video is shown. */
const FRAME_MS = 500;

/** Draws on the icon of the browser tab. */
export class TabIcon {
  private readonly link: HTMLLinkElement;
  private readonly original: string;
  private replacement?: CanvasImageSource;
  private count = 0;
  private videoTimer?: ReturnType<typeof setInterval>;

  constructor() {
    this.link =
      document.querySelector<HTMLLinkElement>('link[rel~="icon"]') ?? document.createElement('link');
    this.link.rel = 'icon';
    if (!this.link.isConnected) {
      document.head.append(this.link);
    }
    this.original = this.link.href;
  }

  /** Shows a number on the icon. 0 removes it. */
  async showCount(count: number): Promise<void> {
    this.count = count;
    if (!count && !this.replacement) {
      this.link.href = this.original;
    } else {
      await this.draw();
    }
  }

  reset(): Promise<void> {
    return this.showCount(0);
  }

  /** Replaces the icon with a picture. */
  async showImage(picture: HTMLImageElement): Promise<void> {
    clearInterval(this.videoTimer);
    this.replacement = picture;
    await this.draw();
  }

  /** Replaces the icon with a video, at two frames a second. */
  showVideo(video: HTMLVideoElement): void {
    clearInterval(this.videoTimer);
    this.replacement = video;
    this.videoTimer = setInterval(() => {
      if (video.ended) {
        clearInterval(this.videoTimer);
      } else {
        void this.draw();
      }
    }, FRAME_MS);
  }

  async showWebcam(): Promise<void> {
    const video = document.createElement('video');
    video.srcObject = await navigator.mediaDevices.getUserMedia({ video: true });
    await video.play();
    this.showVideo(video);
  }

  private async draw(): Promise<void> {
    const picture = this.replacement ?? (await loadImage(this.original));
    const canvas = document.createElement('canvas');
    canvas.width = ICON_SIZE;
    canvas.height = ICON_SIZE;
    const context = canvas.getContext('2d');
    if (!context) return;

    if (picture) {
      context.drawImage(picture, 0, 0, ICON_SIZE, ICON_SIZE);
    }
    if (this.count) {
      drawCount(context, this.count);
    }
    this.link.href = canvas.toDataURL('image/png');
  }
}

/** Draws a number on a red badge in the bottom right corner. */
function drawCount(context: CanvasRenderingContext2D, count: number): void {
  const text = count > 99 ? '99+' : String(count);
  const height = 40;
  const width = Math.min(ICON_SIZE, 28 + text.length * 14);
  context.fillStyle = '#c4122f';
  context.beginPath();
  context.roundRect(ICON_SIZE - width, ICON_SIZE - height, width, height, height / 2);
  context.fill();
  context.fillStyle = '#fff';
  context.font = '700 30px sans-serif';
  context.textAlign = 'center';
  context.textBaseline = 'middle';
  context.fillText(text, ICON_SIZE - width / 2, ICON_SIZE - 19, width - 8);
}

/** Returns undefined if the image can't be loaded, for example because the page has no icon. */
function loadImage(url: string): Promise<HTMLImageElement | undefined> {
  const picture = new Image();
  return new Promise((resolve) => {
    picture.onload = () => resolve(picture);
    picture.onerror = () => resolve(undefined);
    picture.src = url;
  });
}
