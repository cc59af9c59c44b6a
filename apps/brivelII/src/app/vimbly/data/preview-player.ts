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
  /** Jumps to a time in seconds. */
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

/** Finds one of the app's own templates. An installation can give them other ids for the render service. */
export function findOwnTemplate(templateId: string | undefined): Template | undefined {
  const replacedIds = Environment.renderService.templates;
  return templates.find(({ id }) => (replacedIds[id] ?? id) === templateId);
}

/** How long each frame is shown. */
const FRAME_MS = 1000 / 30;
/** A frame may be drawn a little earlier, because browsers don't draw at exact times. */
const FRAME_TOLERANCE_MS = 2;
/** After a longer pause, for example in the background, the video continues where it was. */
const MAX_STEP_MS = 200;

class DrawnPlayer implements PreviewPlayer {
  private template?: Template;
  private modifications: Modifications = {};
  private time = 0;
  private isPlaying = false;
  private lastFrameTime = 0;
  private frameRequest = 0;

  constructor(private readonly host: HTMLElement) {}

  async loadTemplate(templateId: string): Promise<void> {
    this.template = findOwnTemplate(templateId);
    this.drawFrame();
  }

  setModifications(modifications: Modifications): void {
    this.modifications = modifications;
    this.drawFrame();
  }

  play(): void {
    if (this.isPlaying) return;
    this.isPlaying = true;
    this.lastFrameTime = performance.now();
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

    const elapsedMs = now - this.lastFrameTime;
    if (this.template && elapsedMs >= FRAME_MS - FRAME_TOLERANCE_MS) {
      this.lastFrameTime = now;
      const step = Math.min(elapsedMs, MAX_STEP_MS) / 1000;
      this.time = (this.time + step) % templateDuration(this.template, this.modifications);
      this.drawFrame();
    }
    this.frameRequest = requestAnimationFrame((nextFrameTime) => this.showNextFrame(nextFrameTime));
  }

  private drawFrame(): void {
    if (!this.template) return;
    const drawing = drawTemplate(this.template, this.modifications, this.time);
    showDrawing(this.host, drawing, this.isPlaying);
  }
}
