/*
 * Hosts a preview player in a div and keeps it in step with the inputs. The player is created
 * after the first render and stored in a signal; the effects in the constructor read that signal,
 * so inputs that were set earlier are applied once it exists. A placeholder covers the poster
 * until the first template has loaded, and also while the visibility service asks for players to
 * be hidden.
 */
import {
  afterNextRender,
  Component,
  DestroyRef,
  effect,
  type ElementRef,
  inject,
  input,
  output,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import type { Modifications } from '@common/posts/templates';
import { createPlayer, type PreviewPlayer } from '../data/preview-player';
import { VimblyPlayerVisService } from '../data/vimbly-player-vis.service';

/** A live preview of a post. Every change of its modifications is visible at once. */
@Component({
  selector: 'app-creato-player',
  template: `
    <div
      #poster
      class="poster"
      [class.reel]="format() === 'Reel'"
      [class.banner]="format() === 'banner'"
      [class.hidden]="isHidden() || isLoading()"
      role="img"
      [attr.aria-label]="label()"
    ></div>
    @if (isHidden() || isLoading()) {
      <div class="poster" [class.reel]="format() === 'Reel'"></div>
    }
  `,
  styleUrls: ['../posts-parts.css', './creato-player.component.css'],
})
export class CreatoPlayerComponent {
  readonly template = input.required<string>();
  readonly modifications = input<Modifications>();
  readonly format = input('Post');
  readonly playMode = input<'play' | 'imagePause'>('play');
  /** If `playMode` is "imagePause", the preview shows the video's frame at this time, in seconds. */
  readonly imageTimeoffset = input(0);
  /** Makes the preview of a video jump to this time, in seconds. */
  readonly from = input<{ time: number }>();
  /** A description for screen readers. */
  readonly label = input('');

  readonly ready = output<void>();
  readonly sizeChange = output<{ width: number; height: number }>();

  protected readonly isLoading = signal(true);
  /**
   * Undefined until the service emits, which counts as visible.
   */
  private readonly visibility = toSignal(inject(VimblyPlayerVisService).playerSubjectOb);
  protected readonly isHidden = () => this.visibility() === 'shouldHide';
  private readonly poster = viewChild.required<ElementRef<HTMLElement>>('poster');
  private readonly player = signal<PreviewPlayer | undefined>(undefined);

  constructor() {
    const destroyRef = inject(DestroyRef);
    // The player needs the real poster element, which exists only after rendering.
    afterNextRender(() => void this.createPlayer(destroyRef));
    effect(() => {
      const player = this.player();
      const template = this.template();
      if (player) {
        // Untracked, so that signals read while loading starts don't become dependencies. Only a
        // new player or a new template triggers a load.
        void untracked(() => this.loadTemplate(player, template));
      }
    });
    effect(() => {
      const modifications = this.modifications();
      if (modifications) {
        this.player()?.setModifications(modifications);
      }
    });
    effect(() => {
      const player = this.player();
      const playMode = this.playMode();
      const imageTime = this.imageTimeoffset();
      // A hidden player is paused even in "play" mode, and it plays again once it is visible.
      if (playMode === 'play' && !this.isHidden()) {
        player?.play();
        return;
      }
      player?.pause();
      if (playMode === 'imagePause') {
        player?.setTime(imageTime);
      }
    });
    effect(() => {
      const start = this.from();
      // `playMode` is untracked, so switching back to "play" does not repeat an old jump. As
      // `from` is an object, passing a new `{ time: 3 }` jumps to second 3 again, even if the last
      // value was also 3.
      if (start && untracked(this.playMode) === 'play') {
        this.player()?.setTime(start.time);
      }
    });
  }

  private async createPlayer(destroyRef: DestroyRef): Promise<void> {
    const poster = this.poster().nativeElement;
    this.watchSize(poster, destroyRef);
    const player = await createPlayer(poster);
    // The component may be destroyed while the player is being created. Nothing would clean up the
    // player later in that case, so it is disposed of here and never reaches the signal.
    if (destroyRef.destroyed) {
      player.dispose();
    } else {
      this.player.set(player);
      destroyRef.onDestroy(() => player.dispose());
    }
  }

  private watchSize(poster: HTMLElement, destroyRef: DestroyRef): void {
    const resizeObserver = new ResizeObserver(([entry]) => {
      const { width = 0, height = 0 } = entry?.contentRect ?? {};
      // An element without layout reports a width of 0, which is no usable size for the parent.
      if (width) {
        this.sizeChange.emit({ width, height });
      }
    });
    resizeObserver.observe(poster);
    destroyRef.onDestroy(() => resizeObserver.disconnect());
  }

  private async loadTemplate(player: PreviewPlayer, template: string): Promise<void> {
    await player.loadTemplate(template);
    // Never set back to true, so a later template change doesn't bring the placeholder back.
    // `ready`, however, is emitted after every load.
    this.isLoading.set(false);
    this.ready.emit();
  }
}
