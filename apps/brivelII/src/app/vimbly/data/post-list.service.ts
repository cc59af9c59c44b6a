import { inject, Service } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { isWorthReporting } from '@app/session/data/request-error';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError } from '@app/session/data/websocket.service';
import { ModalService } from '@app/shared/modal.service';
import type { VimblyPost } from '@common/wire/vimbly';
import { type Observable, switchMap } from 'rxjs';
import { postOptions } from '../vimbly.screens';
import { VimblyBuilderService } from './vimbly-builder.service';
import { VimblyPostsService } from './vimbly-posts.service';

export type PostChoice = 'open' | 'copy' | 'delete';

/** Brivel's own club, whose staff can see the posts of all clubs. */
const PRODUCT_CLUB = 'brivel';
const KEY_OF_ALL_POSTS: [authorId: number, dravoVoucherId: number] = [-1, -1];
/** The shortest time between two repairs of thumbnails. */
const REPAIR_INTERVAL_MS = 3000;
const IMAGE_TIMEOUT_MS = 20_000;

/** The status of a post. It stays "Generated" while a new version is being created. */
export function statusOf({ status, generatedClubMediaId }: VimblyPost): VimblyPost['status'] {
  const hasEarlierVersion = generatedClubMediaId > 0;
  return status === 'Generating' && hasEarlierVersion ? 'Generated' : status;
}

/** The translation key of the status. A post that was edited after it was generated is shown as changed. */
export function statusKey(post: VimblyPost): string {
  const status = statusOf(post);
  const isChanged = status === 'Draft' && post.generatedClubMediaId > 0;
  return `Vimbly.home.status.${isChanged ? 'Changed' : status}`;
}

/** True if nothing has been generated from any of the posts. */
export const areAllDrafts = (posts: readonly VimblyPost[]): boolean =>
  posts.every(({ generatedClubMediaId }) => generatedClubMediaId < 0);

/** The list of posts that the user can see, and the actions for each post. */
@Service()
export class PostListService {
  private readonly account = inject(UserAccountService);
  private readonly builder = inject(VimblyBuilderService);
  private readonly modals = inject(ModalService);
  private readonly posts = inject(VimblyPostsService);
  private readonly toasts = inject(ToastService);

  private lastRepair = -Infinity;

  /** Loads the posts of the current club. They are undefined until they are loaded. */
  watchPosts(): Observable<VimblyPost[] | undefined> {
    return this.account.clubService.currentClubChanges.pipe(
      switchMap(() => {
        const [authorId, dravoVoucherId] = this.getListKey();
        return this.posts.allSocialPostsSub(authorId, dravoVoucherId, true);
      }),
    );
  }

  /** Tries to load the posts again after a failure. */
  reloadPosts(): Promise<boolean> {
    return this.posts.findVimblyPosts(...this.getListKey());
  }

  /** Opens the generated image or video, or else the builder. */
  async open(post: VimblyPost): Promise<void> {
    if (statusOf(post) === 'Generated') {
      await this.builder.openPreview(post);
    } else if (this.isBySomebodyElse(post)) {
      await this.toasts.presentToast('Vimbly.home.notYours');
    } else {
      await this.builder.openBuilder(post);
    }
  }

  /**
   * Opens the menu of a post, beside the tapped element. Posts without sections can't be copied, because there would be
   * nothing to edit.
   */
  openOptions(
    event: Event,
    { sections }: VimblyPost,
    possibleChoices: readonly PostChoice[] = ['open', 'copy', 'delete'],
  ): Promise<PostChoice | undefined> {
    event.stopPropagation();
    const canCopy = sections.length > 0;
    const choices = possibleChoices.filter((choice) => choice !== 'copy' || canCopy);
    return this.modals.open(postOptions, { choices }, { openedBy: event });
  }

  /** Creates a draft with the same content. */
  async copy(post: VimblyPost): Promise<void> {
    const { dravoVoucherId } = this.account.clubService.getCurrentClub();
    const copy: VimblyPost = {
      ...post,
      vimblyPostId: -1,
      status: 'Draft',
      generatedClubMediaId: -1,
      generatedClubMedia: undefined,
      userAccountId: this.account.getCurrentUser().userAccountId,
      dravoVoucherId,
      directory: null,
      thumbnailFileName: null,
      // The user hasn't agreed yet that other clubs can see the copy.
      joinGallery: false,
      modified: -1,
      created: Date.now(),
    };
    try {
      const { vimblyPost } = await this.posts.saveVimblyPost(copy);
      await this.builder.updateThumbnail(vimblyPost);
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      if (isWorthReporting(error)) {
        await this.toasts.presentToast(error.message);
      }
    }
  }

  async delete(post: VimblyPost): Promise<void> {
    await this.posts.deleteVimblyPost(post);
  }

  /** Creates the thumbnail again if it can't be loaded. */
  async repairThumbnail(post: VimblyPost): Promise<void> {
    const wasJustRepaired = Date.now() - this.lastRepair < REPAIR_INTERVAL_MS;
    if (wasJustRepaired || this.isBySomebodyElse(post)) return;

    this.lastRepair = Date.now();
    const thumbnailUrl = this.posts.getThumbnailUrl(post);
    const canBeLoaded = await this.posts.testImage(thumbnailUrl, IMAGE_TIMEOUT_MS);
    if (!canBeLoaded) {
      await this.builder.updateThumbnail(post);
    }
  }

  /** Whether another person has created the post. Only Brivel's own staff can see such posts. */
  private isBySomebodyElse({ userAccountId }: VimblyPost): boolean {
    const isProductClub = this.account.clubService.getCurrentClub().club === PRODUCT_CLUB;
    return isProductClub && userAccountId !== this.account.getCurrentUser().userAccountId;
  }

  /** The author and the club of the posts to list. Brivel's own staff see all posts, for which both numbers are -1. */
  private getListKey(): [authorId: number, dravoVoucherId: number] {
    const { club, dravoVoucherId } = this.account.clubService.getCurrentClub();
    if (club === PRODUCT_CLUB) return KEY_OF_ALL_POSTS;
    return [this.account.getCurrentUser().userAccountId, dravoVoucherId];
  }
}
