const SIZE = 64;

/** Draws on the small icon that the browser shows on the page's tab. */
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

  /** Shows a number over the icon, or none for 0. */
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

  /** Puts a picture in the place of the icon. */
  async image(picture: HTMLImageElement): Promise<void> {
    clearInterval(this.film);
    this.base = picture;
    await this.draw();
  }

  /** Shows a film there, as well as a tab can. */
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

/** Nothing for a page without an icon of its own. */
function load(address: string): Promise<HTMLImageElement | undefined> {
  const picture = new Image();
  return new Promise((resolve) => {
    picture.onload = () => resolve(picture);
    picture.onerror = () => resolve(undefined);
    picture.src = address;
  });
}
