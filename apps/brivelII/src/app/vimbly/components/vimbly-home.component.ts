import { Component, computed, DestroyRef, ElementRef, inject, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { RouterLink } from '@angular/router';
import { ResolutionService } from '@app/platform/data/resolution.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { ClubMedia } from '@common/wire/media';
import type { VimblyPost } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { areDrafts, PostListService } from '../data/post-list.service';
import { VimblyService } from '../data/vimbly.service';
import { MediaShelfComponent } from './media-shelf.component';
import { PostNameComponent } from './post-name.component';
import { PostTileComponent } from './post-tile.component';

/** Pixels that an item of the media takes: the row of posts goes with their number. */
const ITEM = 118;

/** What was begun and made, and from what more can be made. */
@Component({
  selector: 'app-vimbly-rest',
  imports: [ionic, MediaShelfComponent, PostNameComponent, PostTileComponent, RouterLink, TranslatePipe],
  template: `
    @if (posts()?.length) {
      <section class="recent">
        <div class="head">
          <h2>{{ (onlyDrafts() ? 'Vimbly.home.drafts' : 'Vimbly.home.recentsDrafts') | translate }}</h2>
          @if ((posts()?.length ?? 0) > shown().length) {
            <a routerLink="/app/vimbly/posts">
              {{ 'Vimbly.home.all' | translate }}<ion-icon name="chevron-forward" size="small" />
            </a>
          }
        </div>
        <div class="posts">
          @for (post of shown(); track post.vimblyPostId) {
            <app-post-tile [class.reel]="post.format === 'Reel'" [post]="post" (open)="openDraft(post)">
              <app-post-name [post]="post" />
            </app-post-tile>
          }
        </div>
      </section>
    }
    <app-media-shelf (chosen)="take($event)" />
    <section>
      <h2 class="head gallery">
        <ion-icon name="sparkles-outline" />{{ 'Vimbly.home.gallery' | translate }}
      </h2>
      <div class="samples">
        @for (sample of samples; track sample) {
          <button
            type="button"
            [attr.aria-label]="'Vimbly.home.sample' | translate: { number: $index + 1 }"
            (click)="preview(sample)"
          >
            <img class="poster reel" [src]="'/assets/vimbly/samples/' + sample + '.webp'" alt="" />
            <ion-icon name="play" />
          </button>
        }
      </div>
    </section>
  `,
  styleUrls: ['../posts-parts.css', './vimbly-home.component.css'],
})
export class VimblyHomeComponent {
  private readonly list = inject(PostListService);
  private readonly vimbly = inject(VimblyService);
  private readonly isWide = !inject(ResolutionService).isMobileResolution;

  private readonly width = signal(0);
  protected readonly posts = toSignal(this.list.watch());
  protected readonly onlyDrafts = computed(() => areDrafts(this.posts() ?? []));
  protected readonly shown = computed(() => {
    const columns = Math.max(1, Math.round(this.width() / ITEM));
    return (this.posts() ?? []).slice(0, (columns + 1) * (this.isWide ? 1 : 2));
  });
  /** In the order in which they are shown. */
  protected readonly samples = [1, 0, 2];

  constructor() {
    const { nativeElement } = inject<ElementRef<HTMLElement>>(ElementRef);
    const sizes = new ResizeObserver(() => this.width.set(nativeElement.clientWidth));
    sizes.observe(nativeElement);
    inject(DestroyRef).onDestroy(() => sizes.disconnect());
  }

  protected openDraft(post: VimblyPost): void {
    void this.list.open(post);
  }

  protected take(clubMedia: ClubMedia): void {
    void this.vimbly.doChooseTemplate(undefined, clubMedia);
  }

  protected preview(sampleIndex: number): void {
    void this.vimbly.showPreview(sampleIndex);
  }
}
