import type { Modifications } from '@common/posts/templates';
import { Preview } from '@creatomate/preview';
import type { PreviewPlayer } from './preview-player';

/** Uses the render service's player. Changes that are made while it loads are applied later. */
export class ServicePlayer implements PreviewPlayer {
  private readonly preview: Preview;
  private readonly ready: Promise<void>;
  private loaded: Promise<void>;
  private modifications: Modifications = {};
  private waiting = false;

  constructor(host: HTMLElement, publicToken: string) {
    const element = host.appendChild(document.createElement('div'));
    element.style.cssText = 'inline-size:100%;block-size:100%';
    this.preview = new Preview(element, 'player', publicToken);
    this.ready = new Promise((ready) => (this.preview.onReady = ready));
    this.loaded = this.ready;
  }

  loadTemplate(templateId: string): Promise<void> {
    this.loaded = this.ready.then(async () => {
      const complete = new Promise<void>((done) => (this.preview.onLoadComplete = done));
      await this.preview.loadTemplate(templateId);
      await complete;
      await this.preview.setModifications(this.modifications);
    });
    return this.loaded;
  }

  /** If there are several changes in a row, only the last one is sent. */
  setModifications(modifications: Modifications): void {
    this.modifications = modifications;
    if (this.waiting) return;
    this.waiting = true;
    void this.loaded.then(async () => {
      this.waiting = false;
      await this.preview.setModifications(this.modifications);
    });
  }

  play(): void {
    void this.loaded.then(() => this.preview.play());
  }

  pause(): void {
    void this.loaded.then(() => this.preview.pause());
  }

  setTime(time: number): void {
    void this.loaded.then(() => this.preview.setTime(time));
  }

  dispose(): void {
    this.preview.dispose();
  }
}
