import { Environment } from '@common/environment';
import {
  drawTemplate,
  templateDuration,
  templates,
  type Modifications,
  type Template,
} from '@common/posts/templates';
import { showDrawing } from './show-drawing';

/** Shows a preview of a template with its modifications, which looks like the generated result. */
export interface PreviewPlayer {
  /** Resolves when the template is loaded. */
  loadTemplate(templateId: string): Promise<void>;
  setModifications(modifications: Modifications): void;
  play(): void;
  pause(): void;
  /** In seconds. */
  setTime(time: number): void;
  dispose(): void;
}

/** Uses the render service's own player if its token is set. Otherwise, the app draws its own templates. */
export async function createPlayer(host: HTMLElement): Promise<PreviewPlayer> {
  const { publicToken } = Environment.renderService;
  if (!publicToken) return new DrawnPlayer(host);
  const { ServicePlayer } = await import('./service-player');
  return new ServicePlayer(host, publicToken);
}

const FRAME_MS = 1000 / 30;

class DrawnPlayer implements PreviewPlayer {
  private template?: Template;
  private modifications: Modifications = {};
  private time = 0;
  private isPlaying = false;
  private lastFrame = 0;
  private frameRequest = 0;

  constructor(private readonly host: HTMLElement) {}

  async loadTemplate(templateId: string): Promise<void> {
    this.template = templates.find(
      ({ id }) => (Environment.renderService.templates[id] ?? id) === templateId,
    );
    this.drawFrame();
  }

  setModifications(modifications: Modifications): void {
    this.modifications = modifications;
    this.drawFrame();
  }

  play(): void {
    if (this.isPlaying) return;
    this.isPlaying = true;
    this.lastFrame = performance.now();
    this.frameRequest = requestAnimationFrame((now) => this.showNextFrame(now));
  }

  pause(): void {
    this.isPlaying = false;
    cancelAnimationFrame(this.frameRequest);
    this.drawFrame();
  }

  setTime(time: number): void {
    this.time = time;
    this.drawFrame();
  }

  dispose(): void {
    this.isPlaying = false;
    cancelAnimationFrame(this.frameRequest);
    this.host.replaceChildren();
  }

  private showNextFrame(now: number): void {
    if (!this.isPlaying) return;
    const passed = now - this.lastFrame;
    if (passed >= FRAME_MS - 2 && this.template) {
      this.lastFrame = now;
      // After a pause in the background, the video continues from the same time.
      this.time =
        (this.time + Math.min(passed, 200) / 1000) % templateDuration(this.template, this.modifications);
      this.drawFrame();
    }
    this.frameRequest = requestAnimationFrame((next) => this.showNextFrame(next));
  }

  private drawFrame(): void {
    if (!this.template) return;
    showDrawing(this.host, drawTemplate(this.template, this.modifications, this.time), this.isPlaying);
  }
}
