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
  /** The second that is shown if the post is an image. */
  readonly imageTimeoffset = input(0);
  /** Jumps to this second of the video. */
  readonly from = input<{ time: number }>();
  /** A description for screen readers. */
  readonly label = input('');

  readonly ready = output<void>();
  readonly sizeChange = output<{ width: number; height: number }>();

  protected readonly isLoading = signal(true);
  private readonly visibility = toSignal(inject(VimblyPlayerVisService).playerSubjectOb);
  protected readonly isHidden = () => this.visibility() === 'shouldHide';
  private readonly poster = viewChild.required<ElementRef<HTMLElement>>('poster');
  private readonly player = signal<PreviewPlayer | undefined>(undefined);

  constructor() {
    const destroyed = inject(DestroyRef);
    afterNextRender(async () => {
      const { nativeElement } = this.poster();
      const sizes = new ResizeObserver(([entry]) => {
        const { width = 0, height = 0 } = entry?.contentRect ?? {};
        if (width) {
          this.sizeChange.emit({ width, height });
        }
      });
      sizes.observe(nativeElement);
      destroyed.onDestroy(() => sizes.disconnect());
      const player = await createPlayer(nativeElement);
      if (destroyed.destroyed) {
        player.dispose();
      } else {
        this.player.set(player);
      }
      destroyed.onDestroy(() => player.dispose());
    });

    effect(() => {
      const [player, template] = [this.player(), this.template()];
      if (player) {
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
      const [player, mode, time] = [this.player(), this.playMode(), this.imageTimeoffset()];
      if (mode === 'play' && !this.isHidden()) return player?.play();
      player?.pause();
      if (mode === 'imagePause') {
        player?.setTime(time);
      }
    });
    effect(() => {
      const from = this.from();
      if (from && untracked(this.playMode) === 'play') {
        this.player()?.setTime(from.time);
      }
    });
  }

  private async loadTemplate(player: PreviewPlayer, template: string): Promise<void> {
    await player.loadTemplate(template);
    this.isLoading.set(false);
    this.ready.emit();
  }
}
