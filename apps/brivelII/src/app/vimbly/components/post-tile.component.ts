/*
 * Shows a post as a clickable thumbnail, with projected content below it and a footer for the
 * status and the options. What is shown derives from the `post` input through computed signals. A
 * failed image load feeds back into them: it changes `brokenThumbnailUrl`, which empties
 * `thumbnailUrl` and makes the template show an icon. Opening is left to the parent through
 * `open`, while copying, deleting and repairing go to `PostListService`.
 */
import { Component, computed, inject, input, output, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ClubService } from '@app/session/data/club.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { VimblyPost } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { type PostChoice, PostListService, statusKey, statusOf } from '../data/post-list.service';
import { templateIcon, VimblyTemplateTypes } from '../data/template-types';
import { VimblyPostsService } from '../data/vimbly-posts.service';

/** A post with its thumbnail and status. The content of this element is shown as the name of the post. */
@Component({
  selector: 'app-post-tile',
  imports: [ionic, TranslatePipe],
  template: `
    <button type="button" class="open" [attr.aria-label]="name()" (click)="open.emit()">
      @if (thumbnailUrl(); as source) {
        <img
          class="poster"
          [class.reel]="post().format === 'Reel'"
          [src]="source"
          alt=""
          (error)="replaceBrokenThumbnail(source)"
        />
      } @else {
        <span class="poster none" [class.reel]="post().format === 'Reel'">
          @if (icon(); as icon) {
            <ion-icon [src]="icon" />
          }
        </span>
      }
    </button>
    <ng-content />
    <div class="foot">
      @if (status() === 'Draft') {
        <span class="chip due">{{ statusKey(post()) | translate }}</span>
      } @else if (status() === 'Generating') {
        <span class="chip"
          ><ion-icon name="hourglass-outline" />{{ 'Vimbly.home.status.Generating' | translate }}</span
        >
      }
      <button
        type="button"
        class="options"
        [attr.aria-label]="'Vimbly.home.options' | translate: { name: name() }"
        (click)="openPostOptions($event)"
      >
        <ion-icon name="ellipsis-horizontal" />
      </button>
    </div>
  `,
  styleUrls: ['../posts-parts.css', './post-tile.component.css'],
})
export class PostTileComponent {
  protected readonly postList = inject(PostListService);
  private readonly posts = inject(VimblyPostsService);
  /**
   * With `requireSync`, `currentClub` must emit as soon as it is subscribed to, or `toSignal`
   * throws. In return, `club()` is never undefined for lack of a first value.
   */
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });

  readonly post = input.required<VimblyPost>();
  readonly choices = input<readonly PostChoice[]>(['open', 'copy', 'delete']);
  readonly open = output();

  /**
   * Templates can only reach members of the class, so the imported function is exposed as a field.
   */
  protected readonly statusKey = statusKey;
  protected readonly status = computed(() => statusOf(this.post()));
  /** The address of a thumbnail that couldn't be loaded. */
  private readonly brokenThumbnailUrl = signal('');
  /** The address of the thumbnail, or an empty text if it can't be loaded. */
  protected readonly thumbnailUrl = computed(() => {
    const url = this.posts.getThumbnailUrl(this.post());
    // Compares addresses instead of keeping a yes-or-no flag. After `a.png` fails, only `a.png` is
    // suppressed; once the post yields `b.png`, that image is tried.
    return url === this.brokenThumbnailUrl() ? '' : url;
  });
  protected readonly name = computed(() => this.posts.getPostName(this.post()));
  protected readonly icon = computed(() => {
    const template = VimblyTemplateTypes.find(({ type }) => type === this.post().type);
    // Undefined for a post type without a template entry. The template then leaves the placeholder
    // without an icon.
    return template && templateIcon(template, this.club().sportCodeId);
  });

  /** Shows an icon in place of a thumbnail that couldn't be loaded, and creates a new thumbnail. */
  protected replaceBrokenThumbnail(url: string): void {
    // Set before the repair starts, so that the icon appears at once and doesn't wait for the new
    // thumbnail.
    this.brokenThumbnailUrl.set(url);
    void this.postList.repairThumbnail(this.post());
  }

  protected async openPostOptions(event: Event): Promise<void> {
    // Waits for the user's choice. A result that matches none of the three cases below changes
    // nothing.
    const choice = await this.postList.openOptions(event, this.post(), this.choices());
    if (choice === 'open') {
      this.open.emit();
    }
    if (choice === 'copy') {
      await this.postList.copy(this.post());
    }
    if (choice === 'delete') {
      await this.postList.delete(this.post());
    }
  }
}
