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
import { areAllDrafts, PostListService, statusKey, statusOf } from '../data/post-list.service';
import { templateIcon, VimblyTemplateTypes } from '../data/template-types';
import { VimblyPostsService } from '../data/vimbly-posts.service';
import { VimblyService } from '../data/vimbly.service';

/** A list of all posts that the user has created. */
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
          [itemSize]="rowHeightPx"
          [style.--row.px]="rowHeightPx"
          [style.--rows.px]="posts()!.length * rowHeightPx"
        >
          <!-- Don't reuse the row of a deleted post for another post, because the focus returns to this row. -->
          <div *cdkVirtualFor="let post of posts(); trackBy: getPostId; templateCacheSize: 0" class="row">
            <button type="button" class="open" (click)="postList.open(post)">
              @if (vimblyPosts.getThumbnailUrl(post); as source) {
                <img [src]="source" alt="" (error)="postList.repairThumbnail(post)" />
              } @else {
                <span class="none"><ion-icon [src]="getPostTypeIcon(post)" /></span>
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
              [attr.aria-label]="'Vimbly.home.options' | translate: { name: vimblyPosts.getPostName(post) }"
              (click)="openPostOptions($event, post)"
            >
              <ion-icon slot="icon-only" name="ellipsis-horizontal" />
            </ion-button>
          </div>
        </cdk-virtual-scroll-viewport>
      }
      <app-loading-state
        [value]="!posts()?.length && vimblyPosts.hasFailed() ? false : posts()"
        (retry)="postList.reloadPosts()"
        icon="images-outline"
        emptyTitle="Vimbly.home.noPosts"
        emptyText="Vimbly.home.noPostsHelp"
        actionText="Vimbly.home.createAGraphic"
        (action)="createGraphic()"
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
  protected readonly postList = inject(PostListService);
  protected readonly vimblyPosts = inject(VimblyPostsService);
  private readonly vimbly = inject(VimblyService);
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });

  protected readonly rowHeightPx = rowHeight(24, 96);
  protected readonly statusKey = statusKey;
  protected readonly statusOf = statusOf;
  protected readonly posts = toSignal(this.postList.watchPosts());
  protected readonly onlyDrafts = computed(() => areAllDrafts(this.posts() ?? []));
  protected readonly isProductClub = computed(() => this.club().club === 'brivel');
  protected readonly getPostId = (_: number, { vimblyPostId }: VimblyPost) => vimblyPostId;

  protected getPostTypeIcon(post: VimblyPost): string | undefined {
    const template = VimblyTemplateTypes.find(({ type }) => type === post.type);
    return template && templateIcon(template, this.club().sportCodeId);
  }

  protected createGraphic(): void {
    void this.vimbly.makeGraphic();
  }

  protected async openPostOptions(event: Event, post: VimblyPost): Promise<void> {
    const choice = await this.postList.openOptions(event, post);
    if (choice) {
      await this.postList[choice](post);
    }
  }
}
