/*
 * Shows the club's posts as a strip of tiles, with posts that were never saved above it and the
 * media shelf and sample gallery below. The posts arrive as a signal from PostListService, and the
 * length of the strip follows the column count of the media shelf, so the two sections line up
 * only through that shared number. The component changes no post itself. Taps and chosen media go
 * to PostListService or VimblyService, which open a post or start a graphic.
 */
import {
  afterRenderEffect,
  Component,
  computed,
  type ElementRef,
  inject,
  resource,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { RouterLink } from '@angular/router';
import { AppNameService } from '@app/platform/data/app-name.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ClubService } from '@app/session/data/club.service';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { Task } from '@app/shared/task';
import type { ClubMedia } from '@common/wire/media';
import type { VimblyPost } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { areAllDrafts, PostListService } from '../data/post-list.service';
import { VimblyBuilderService } from '../data/vimbly-builder.service';
import { VimblyPostsService } from '../data/vimbly-posts.service';
import { VimblyService } from '../data/vimbly.service';
import { MediaShelfComponent } from './media-shelf.component';
import { OwnStartsComponent } from './own-starts.component';
import { PostNameComponent } from './post-name.component';
import { PostTileComponent } from './post-tile.component';
import { SampleGalleryComponent } from './sample-gallery.component';

/** The home page of Vimbly below its header: posts, drafts and the media library. */
@Component({
  selector: 'app-vimbly-rest',
  imports: [
    ionic,
    MediaShelfComponent,
    NotLoadedComponent,
    OwnStartsComponent,
    PostNameComponent,
    PostTileComponent,
    RouterLink,
    SampleGalleryComponent,
    TranslatePipe,
  ],
  template: `
    @for (template of unsavedTypes.hasValue() ? unsavedTypes.value() : []; track template.type) {
      <section class="recent">
        <h2 class="head">{{ 'Vimbly.home.notSaved' | translate }}</h2>
        <ion-list>
          <ion-item button (click)="openUnsavedPost.run()">
            <ion-icon slot="start" [src]="template.iconSVG" />
            <ion-label>{{ 'Vimbly.builder.title.' + template.type | translate }}</ion-label>
          </ion-item>
        </ion-list>
      </section>
    }
    @if (posts()?.length) {
      <section class="recent">
        <div class="head">
          <h2>{{ (onlyDrafts() ? 'Vimbly.home.drafts' : 'Vimbly.home.recentsDrafts') | translate }}</h2>
          @if ((posts()?.length ?? 0) > shownPosts().length) {
            <a routerLink="/app/vimbly/posts">
              {{ 'Vimbly.home.all' | translate }}<ion-icon name="chevron-forward" size="small" />
            </a>
          }
        </div>
        <div #strip class="posts">
          @for (post of shownPosts(); track post.vimblyPostId) {
            <app-post-tile [class.reel]="post.format === 'Reel'" [post]="post" (open)="openDraft(post)">
              <app-post-name [post]="post" />
            </app-post-tile>
          }
        </div>
      </section>
    } @else if (vimblyPosts.hasFailed()) {
      <section>
        <h2 class="head">{{ 'Vimbly.home.recentsDrafts' | translate }}</h2>
        <div class="card"><app-not-loaded role="alert" (retry)="postList.reloadPosts()" /></div>
      </section>
    }
    @if (isOwnApp) {
      <app-own-starts />
    }
    <app-media-shelf (chosen)="createGraphicFrom($event)" />
    <app-sample-gallery (makeOwn)="createCalendarGraphic()" />
    @if (isOwnApp) {
      <ion-button expand="block" fill="outline" (click)="createCalendarGraphic()">
        <ion-icon slot="start" name="calendar-outline" />{{ 'Vimbly.home.ofCalendar' | translate }}
      </ion-button>
    }
  `,
  styleUrls: ['../posts-parts.css', './vimbly-home.component.css'],
})
export class VimblyHomeComponent {
  protected readonly postList = inject(PostListService);
  protected readonly vimblyPosts = inject(VimblyPostsService);
  private readonly vimbly = inject(VimblyService);
  /**
   * True when the app isn't the Brivel one. It adds two parts to the page: the own starts and the
   * button for a calendar graphic.
   */
  protected readonly isOwnApp = !inject(AppNameService).isBrivel();
  /**
   * Read once while the component is created, so a later change of the resolution doesn't alter
   * the number of rows.
   */
  private readonly isWide = !inject(ResolutionService).isMobileResolution;

  private readonly postStrip = viewChild<ElementRef<HTMLElement>>('strip');
  private readonly mediaShelf = viewChild.required(MediaShelfComponent);
  /**
   * Undefined until the first list arrives. The template treats that like an empty list: it shows
   * no strip, and the card with the retry button appears only if `vimblyPosts` reports a failure.
   */
  protected readonly posts = toSignal(this.postList.watchPosts());
  /**
   * With `requireSync`, `currentClub` must emit as soon as it is subscribed to, otherwise
   * `toSignal` throws. In return the signal is never undefined, and `club()` needs no check.
   */
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  private readonly builder = inject(VimblyBuilderService);
  /**
   * The types of posts that are only stored on this device, for example because the app was closed without a connection.
   */
  protected readonly unsavedTypes = resource({
    params: shallowEqualComputed(() => ({
      clubId: this.club().dravoVoucherId,
      // Look again whenever a post is stored on the device or deleted there.
      changeCount: this.builder.backupChangeCount(),
    })),
    // Uses only the club's id. `changeCount` is among the params just to make the resource load
    // again. If loading fails, `value()` would throw, so the template asks `hasValue()` first and
    // then shows no unsaved posts.
    loader: ({ params }) => this.vimbly.backups(params.clubId),
  });
  protected readonly openUnsavedPost = new Task(() => this.vimbly.openUnsavedPost());
  /**
   * A computed value of its own, so that the scroll effect depends on the id alone. A new list
   * with the same first post gives the same id and leaves the strip where the user scrolled it.
   */
  private readonly newestPostId = computed(() => this.posts()?.[0]?.vimblyPostId);
  /**
   * The fallback to an empty list only keeps the call valid before the posts arrive. The heading
   * that uses the result is rendered only when there is at least one post.
   */
  protected readonly onlyDrafts = computed(() => areAllDrafts(this.posts() ?? []));
  /** The latest posts, as many as fit on the screen: one row on a wide screen, and two on a phone. */
  protected readonly shownPosts = computed(() => {
    // With 3 columns in the media shelf, a row holds 4 posts: 4 are shown on a wide screen and 8
    // on a phone. A shorter list is shown whole. The link to all posts appears only if the list is
    // longer than this slice.
    const rowCount = this.isWide ? 1 : 2;
    const postsPerRow = this.mediaShelf().columns() + 1;
    return (this.posts() ?? []).slice(0, postsPerRow * rowCount);
  });

  constructor() {
    // Scroll back to the start, where the new post appears.
    afterRenderEffect(() => {
      // Without posts there is no id and nothing to scroll. The effect runs after rendering, so
      // the tile of the new post is already in the strip when it scrolls.
      if (this.newestPostId()) {
        this.postStrip()?.nativeElement.scrollTo({ left: 0 });
      }
    });
  }

  protected openDraft(post: VimblyPost): void {
    void this.postList.open(post);
  }

  /**
   * Shared by the sample gallery and the calendar button, so both start in the same way.
   */
  protected createCalendarGraphic(): void {
    void this.vimbly.makeGraphic();
  }

  /**
   * The shelf's event carries only the media item, so no template is passed on with it.
   */
  protected createGraphicFrom(clubMedia: ClubMedia): void {
    void this.vimbly.doChooseTemplate(undefined, clubMedia);
  }
}
