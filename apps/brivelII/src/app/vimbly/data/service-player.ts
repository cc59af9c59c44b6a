/*
 * Drives the Creatomate preview through promises, so that callers needn't wait for it themselves.
 * Loading a template waits until the player is ready, while changes and playback wait for the load
 * that was requested last before the call. The newest modifications stay in a field, from which
 * both a finished load and a waiting update send them.
 */
import type { Modifications } from '@common/posts/templates';
import { Preview } from '@creatomate/preview';
import type { PreviewPlayer } from './preview-player';

/** Uses the render service's player. Changes that are made while it loads are applied later. */
export class ServicePlayer implements PreviewPlayer {
  private readonly preview: Preview;
  private readonly playerReady: Promise<void>;
  private templateLoaded: Promise<void>;
  private modifications: Modifications = {};
  private isUpdateWaiting = false;

  constructor(host: HTMLElement, publicToken: string) {
    const element = host.appendChild(document.createElement('div'));
    element.style.cssText = 'inline-size:100%;block-size:100%';
    this.preview = new Preview(element, 'player', publicToken);
    this.playerReady = new Promise((resolve) => {
      this.preview.onReady = resolve;
    });
    this.templateLoaded = this.playerReady;
  }

  loadTemplate(templateId: string): Promise<void> {
    this.templateLoaded = this.playerReady.then(async () => {
      // The handler is set before the load starts, so that a completion reported during the call
      // isn't missed.
      const loadComplete = new Promise<void>((resolve) => {
        this.preview.onLoadComplete = resolve;
      });
      await this.preview.loadTemplate(templateId);
      await loadComplete;
      await this.preview.setModifications(this.modifications);
    });
    return this.templateLoaded;
  }

  /** If there are several changes in a row, only the last one is sent. */
  setModifications(modifications: Modifications): void {
    this.modifications = modifications;
    if (this.isUpdateWaiting) return;
    this.isUpdateWaiting = true;
    void this.templateLoaded.then(async () => {
      // Cleared before sending, so that a change made while this one is being sent queues another
      // update instead of being dropped.
      this.isUpdateWaiting = false;
      await this.preview.setModifications(this.modifications);
    });
  }

  play(): void {
    void this.templateLoaded.then(() => this.preview.play());
  }

  pause(): void {
    void this.templateLoaded.then(() => this.preview.pause());
  }

  setTime(time: number): void {
    void this.templateLoaded.then(() => this.preview.setTime(time));
  }

  dispose(): void {
    this.preview.dispose();
  }
}
