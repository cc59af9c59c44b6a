const SIZE = 64;

/** Draws on the icon of the browser tab. */
export class TabIcon {
  private readonly link: HTMLLinkElement;
  private readonly original: string;
  private base?: CanvasImageSource;
  private count = 0;
  private film?: ReturnType<typeof setInterval>;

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
  async badge(count: number): Promise<void> {
    this.count = count;
    if (!count && !this.base) {
      this.link.href = this.original;
    } else {
      await this.draw();
    }
  }

  reset(): Promise<void> {
    return this.badge(0);
  }

  /** Replaces the icon with a picture. */
  async image(picture: HTMLImageElement): Promise<void> {
    clearInterval(this.film);
    this.base = picture;
    await this.draw();
  }

  /** Replaces the icon with a video, at two frames a second. */
  video(film: HTMLVideoElement): void {
    clearInterval(this.film);
    this.base = film;
    this.film = setInterval(() => (film.ended ? clearInterval(this.film) : void this.draw()), 500);
  }

  async webcam(): Promise<void> {
    const film = document.createElement('video');
    film.srcObject = await navigator.mediaDevices.getUserMedia({ video: true });
    await film.play();
    this.video(film);
  }

  private async draw(): Promise<void> {
    const picture = this.base ?? (await load(this.original));
    const canvas = Object.assign(document.createElement('canvas'), { width: SIZE, height: SIZE });
    const pen = canvas.getContext('2d');
    if (!pen) return;

    if (picture) {
      pen.drawImage(picture, 0, 0, SIZE, SIZE);
    }
    if (this.count) {
      drawCount(pen, this.count);
    }
    this.link.href = canvas.toDataURL('image/png');
  }
}

function drawCount(pen: CanvasRenderingContext2D, count: number): void {
  const text = count > 99 ? '99+' : String(count);
  const width = Math.min(SIZE, 28 + text.length * 14);
  pen.fillStyle = '#c4122f';
  pen.beginPath();
  pen.roundRect(SIZE - width, SIZE - 40, width, 40, 20);
  pen.fill();
  pen.fillStyle = '#fff';
  pen.font = '700 30px sans-serif';
  pen.textAlign = 'center';
  pen.textBaseline = 'middle';
  pen.fillText(text, SIZE - width / 2, SIZE - 19, width - 8);
}

/** Returns undefined if the image can't be loaded, for example because the page has no icon. */
function load(address: string): Promise<HTMLImageElement | undefined> {
  const picture = new Image();
  return new Promise((resolve) => {
    picture.onload = () => resolve(picture);
    picture.onerror = () => resolve(undefined);
    picture.src = address;
  });
}
