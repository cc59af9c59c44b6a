import { CdkFixedSizeVirtualScroll, CdkVirtualForOf, CdkVirtualScrollViewport } from '@angular/cdk/scrolling';
import { Component, computed, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ClubService } from '@app/session/data/club.service';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { rowHeight } from '@app/shared/data/row-height';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { VimblyPost } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { PostNameComponent } from '../components/post-name.component';
import { areDrafts, PostListService, statusKey, statusOf } from '../data/post-list.service';
import { templateIcon, VimblyTemplateTypes } from '../data/template-types';
import { VimblyPostsService } from '../data/vimbly-posts.service';
import { VimblyService } from '../data/vimbly.service';

/** A list of all posts that the person has created. */
@Component({
  selector: 'app-all-posts',
  imports: [
    ionic,
    CdkFixedSizeVirtualScroll,
    CdkVirtualForOf,
    CdkVirtualScrollViewport,
    DateTimePipe,
    LoadingStateComponent,
    PostNameComponent,
    StandardHeaderComponent,
    TranslatePipe,
  ],
  template: `
    <ion-header>
      <app-standard-header
        [title]="(onlyDrafts() ? 'Vimbly.home.drafts' : 'Vimbly.home.recentsDrafts') | translate"
        [backButton]="true"
      />
    </ion-header>
    <ion-content [scrollY]="false">
      @if (posts()?.length) {
        <cdk-virtual-scroll-viewport
          class="card list ion-content-scroll-host"
          [itemSize]="row"
          [style.--row.px]="row"
          [style.--rows.px]="posts()!.length * row"
        >
          <!-- Rows must not be reused: after a post is deleted, the focus returns to its row, which would belong to
               another post. -->
          <div *cdkVirtualFor="let post of posts(); trackBy: byId; templateCacheSize: 0" class="row">
            <button type="button" class="open" (click)="list.open(post)">
              @if (service.thumbnail(post); as source) {
                <img [src]="source" alt="" (error)="list.repair(post)" />
              } @else {
                <span class="none"><ion-icon [src]="icon(post)" /></span>
              }
              <span class="about">
                <app-post-name class="clip" [post]="post" />
                <span class="soft clip">
                  {{ 'Vimbly.builder.title.' + post.type | translate }},
                  {{ post.created | dateTime: 'toFormat' : 'd MMM yy | HH:mm' }}
                  @if (isProductClub()) {
                    · {{ post.dravoVoucherId }}
                  }
                </span>
                <span class="chip" [class.due]="statusOf(post) === 'Draft'">
                  {{ statusKey(post) | translate }}
                </span>
              </span>
            </button>
            <ion-button
              fill="clear"
              [attr.aria-label]="'Vimbly.home.options' | translate: { name: service.nameOf(post) }"
              (click)="postOptions($event, post)"
            >
              <ion-icon slot="icon-only" name="ellipsis-horizontal" />
            </ion-button>
          </div>
        </cdk-virtual-scroll-viewport>
      }
      <app-loading-state
        [value]="!posts()?.length && service.hasFailed() ? false : posts()"
        (retry)="list.lookAgain()"
        icon="images-outline"
        emptyTitle="Vimbly.home.noPosts"
        emptyText="Vimbly.home.noPostsHelp"
        actionText="Vimbly.home.createAGraphic"
        (action)="make()"
      />
    </ion-content>
  `,
  styles: `
    cdk-virtual-scroll-viewport {
      block-size: min(100%, var(--rows));
    }
    cdk-virtual-scroll-viewport ::ng-deep .cdk-virtual-scroll-content-wrapper {
      inline-size: 100%;
    }
    .row {
      display: flex;
      align-items: center;
      block-size: var(--row);
      border-block-end: 1px solid var(--line);
    }
    .open {
      flex: 1;
      display: flex;
      align-items: center;
      gap: var(--space-3);
      min-inline-size: 0;
      block-size: 100%;
      padding-inline-start: var(--space-3);
      overflow: hidden;
      text-align: start;
    }
    img,
    .none {
      flex: none;
      inline-size: 72px;
      block-size: 72px;
      border-radius: var(--radius-control);
      object-fit: cover;
      background: var(--sunk);
    }
    .none {
      display: grid;
      place-items: center;
      font-size: 28px;
    }
    .about {
      display: grid;
      grid-template-columns: minmax(0, 1fr);
      gap: 2px;
      min-inline-size: 0;
      font: var(--text-small);
    }
    .chip {
      justify-self: start;
    }
  `,
})
export class AllPostsPage {
  protected readonly list = inject(PostListService);
  protected readonly service = inject(VimblyPostsService);
  private readonly vimbly = inject(VimblyService);
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });

  protected readonly row = rowHeight(24, 96);
  protected readonly statusKey = statusKey;
  protected readonly statusOf = statusOf;
  protected readonly posts = toSignal(this.list.watch());
  protected readonly onlyDrafts = computed(() => areDrafts(this.posts() ?? []));
  protected readonly isProductClub = computed(() => this.club().club === 'brivel');
  protected readonly byId = (_: number, { vimblyPostId }: VimblyPost) => vimblyPostId;

  protected icon({ type }: VimblyPost): string | undefined {
    const template = VimblyTemplateTypes.find((one) => one.type === type);
    return template && templateIcon(template, this.club().sportCodeId);
  }

  protected make(): void {
    void this.vimbly.makeGraphic();
  }

  protected async postOptions(event: Event, post: VimblyPost): Promise<void> {
    const choice = await this.list.choose(event, post);
    if (choice) {
      await this.list[choice](post);
    }
  }
}
