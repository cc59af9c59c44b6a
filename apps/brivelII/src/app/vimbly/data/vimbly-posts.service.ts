import { inject, Injectable, signal } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { escapeMarkup, markup } from '@app/platform/data/markup';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { isWorthReporting } from '@app/session/data/request-error';
import { SocketSubjectCacheService } from '@app/session/data/socket-subject-cache.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import { Environment } from '@common/environment';
import { firstDefinedValue } from '@common/loadable';
import { fullName } from '@common/members';
import { mergePosts, postToSend } from '@common/posts/merge-posts';
import { withTimeout } from '@common/wait';
import type { RenderFields, VimblyPost } from '@common/wire/vimbly';
import { BehaviorSubject, defer, type Observable } from 'rxjs';
import { sectionOf } from './sections';
import { VimblyProgressService } from './vimbly-progress.service';

/** If two pages request the same list within this time, they share the reply. In milliseconds. */
const LIST_CACHE_MS = 3000;
/** How long to wait for the latest version of a post, in milliseconds. After that, the known version is used. */
const LATEST_POST_TIMEOUT_MS = 3000;
/** How long to wait for a thumbnail, in milliseconds. */
const THUMBNAIL_TIMEOUT_MS = 90_000;
const DELETED_MESSAGE = 'Successfully deleted VimblyPost';

/** Loads, saves and deletes the posts that people create for social media. */
@Injectable({ providedIn: 'root' })
export class VimblyPostsService {
  private readonly account = inject(UserAccountService);
  private readonly wss = inject(WebsocketService);
  private readonly cache = inject(SocketSubjectCacheService);
  private readonly alerts = inject(AlertsService);
  private readonly loader = inject(LoaderService);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly language = inject(LanguageService);
  private readonly toasts = inject(ToastService);
  private readonly progress = inject(VimblyProgressService);

  /** The lists of posts by author and club. A list is undefined until it is loaded. */
  private readonly lists = new Map<string, BehaviorSubject<VimblyPost[] | undefined>>();
  /** The number of changes since the app started. It shows whether a reply is outdated. */
  private changeCount = 0;

  constructor() {
    inject(ClubService).beforeClubChange.subscribe(() => {
      for (const list of this.lists.values()) {
        list.next(undefined);
      }
    });
    this.wss
      .pushes('vimblyGenerate')
      .subscribe(({ vimblyPost }) => vimblyPost && this.updateInLists(vimblyPost));
    // Deleting media also changes the posts that use it.
    inject(ClubMediaService).deletedIds.subscribe(() => this.reloadLists());
  }

  private reloadLists(): void {
    for (const [key, { value }] of this.lists) {
      const [authorId = -1, dravoVoucherId = -1] = key.split('_').map(Number);
      if (value?.length) {
        void this.findVimblyPosts(authorId, dravoVoucherId, 0);
      }
    }
  }

  /** The posts of an author in a club, or all posts if both are -1. If `refresh` is true, the list is loaded again. */
  allSocialPostsSub(
    authorId: number,
    dravoVoucherId: number,
    refresh = false,
  ): Observable<VimblyPost[] | undefined> {
    return defer(() => {
      const list = this.getList(authorId, dravoVoucherId);
      if (refresh || !list.value) {
        void this.findVimblyPosts(authorId, dravoVoucherId);
      }
      return list;
    });
  }

  /** The person's own posts in this club that have been generated. */
  async generatedPosts(): Promise<(VimblyPost & { directory: string; thumbnailFileName: string })[]> {
    const { userAccountId } = this.account.getCurrentUser();
    const { dravoVoucherId } = this.account.clubService.getCurrentClub();
    const posts = await firstDefinedValue(this.allSocialPostsSub(userAccountId, dravoVoucherId));
    return posts.flatMap((post) => {
      const { directory, thumbnailFileName, generatedClubMedia } = post;
      return directory && thumbnailFileName && generatedClubMedia
        ? [{ ...post, directory, thumbnailFileName }]
        : [];
    });
  }

  /** True if the last list failed to load and there is no earlier one. */
  readonly hasFailed = signal(false);

  /** Loads a list. Returns false if this failed. A reply that is younger than `window` is reused. */
  async findVimblyPosts(authorId: number, dravoVoucherId: number, window = LIST_CACHE_MS): Promise<boolean> {
    const list = this.getList(authorId, dravoVoucherId);
    const asked = {
      authorId: authorId && dravoVoucherId ? authorId : -1,
      dravoVoucherId: dravoVoucherId || -1,
      joinGallery: true as const,
    };
    const key = `${authorId}_${dravoVoucherId}`;
    try {
      const { changeCount } = this;
      const { vimblyPosts } = await this.cache.request('findVimblyPosts', asked, key, window);
      // A post was changed while the list was loading, so the list may be outdated.
      if (changeCount !== this.changeCount)
        return await this.findVimblyPosts(authorId, dravoVoucherId, window);
      list.next(vimblyPosts);
      this.hasFailed.set(false);
      return true;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      if (error.reason === 'club' || list.value) return false;
      this.hasFailed.set(true);
      // Publish an empty list, so that nobody waits forever.
      list.next([]);
      if (isWorthReporting(error)) {
        void this.toasts.presentToast(error.message);
      }
      return false;
    }
  }

  /**
   * The latest version of a post. The one in a notification may be outdated, for example because somebody was tagged on
   * its photo since.
   */
  async loadLatestVersion(post: VimblyPost): Promise<VimblyPost> {
    const { userAccountId, dravoVoucherId, vimblyPostId } = post;
    await withTimeout(this.findVimblyPosts(userAccountId, dravoVoucherId), LATEST_POST_TIMEOUT_MS);
    const known = this.getList(userAccountId, dravoVoucherId).value ?? [];
    return known.find((one) => one.vimblyPostId === vimblyPostId) ?? post;
  }

  /**
   * Saves a post in the club that it belongs to. If `base` is the version before the changes, other people's changes
   * are kept: see `mergePosts`.
   */
  async saveVimblyPost(post: VimblyPost, base?: VimblyPost): Promise<{ vimblyPost: VimblyPost }> {
    let [sent, before] = [postToSend(post), base];
    for (;;) {
      const { vimblyPost, isOutdated } = await this.wss.request(
        'saveVimblyPost',
        { vimblyPost: sent },
        { club: this.getClubCode(post) },
      );
      if (!isOutdated) {
        this.updateInLists(vimblyPost);
        return { vimblyPost };
      }
      sent = before
        ? postToSend(mergePosts(before, sent, vimblyPost))
        : { ...sent, modified: vimblyPost.modified };
      before = before && vimblyPost;
    }
  }

  /** Deletes a post after a confirmation. Returns its id if it was deleted. */
  async deleteVimblyPost(post: VimblyPost): Promise<{ without?: number }> {
    const texts = 'Vimbly.builder.components.editMedia';
    const words = this.language.text(`${texts}.deletePostAlertMessage`);
    const img = this.getThumbnailUrl(post);
    const isSure = await this.alerts.confirm(
      `${texts}.deletePostAlertHeader`,
      img ? markup`<img src="${img}" alt=""><br>${words}` : words,
      `${texts}.deleteAlertDelete`,
      `${texts}.deleteAlertCancel`,
    );
    if (!isSure) return {};
    if ((await this.offlineCheck.checkNow()).offline) return {};

    const isDeleted = await this.loader.withLoader(() =>
      this.deleteVimblyPostSS(post.vimblyPostId, this.getClubCode(post)),
    );
    return isDeleted ? { without: post.vimblyPostId } : {};
  }

  /** Returns false if the post wasn't deleted; the person has seen an error then. */
  async deleteVimblyPostSS(vimblyPostId: number, club?: string): Promise<boolean> {
    const deletion = this.wss.request('deleteVimblyPost', { vimblyPostId }, { club });
    const answer = await toastOnError(this.toasts, deletion);
    if (!answer) {
      // The post may already have been deleted on another device.
      this.reloadLists();
      return false;
    }
    if (answer.responseMessage !== DELETED_MESSAGE) return false;

    this.progress.decreaseProgress(vimblyPostId);
    this.ignoreEarlierReplies();
    for (const list of this.lists.values()) {
      list.next(list.value?.filter((post) => post.vimblyPostId !== vimblyPostId));
    }
    return true;
  }

  /** Creates a thumbnail and returns the post with it. On failure, the error contains the render service's message. */
  async makeVimblyPostThumbnail(
    renderRequest: RenderFields,
    mimeType: string,
    vimblyPostId: number,
    club?: string,
  ): Promise<VimblyPost> {
    const asked = { vimblyPostId, renderRequest, mimeType };
    const options = { timeLimit: THUMBNAIL_TIMEOUT_MS, club };
    const { vimblyPost } = await this.wss.request('makeVimblyPostThumbnail', asked, options);
    this.updateInLists(vimblyPost);
    return vimblyPost;
  }

  /**
   * The title of a post, such as "Women’s 2nds vs Bramble Hill" or a player's name. With `isBold`, the result is HTML
   * with escaped names.
   */
  buildTitle(post: VimblyPost, isBold: boolean): string {
    const escape = isBold ? escapeMarkup : (text: string) => text;
    let title = '';
    const match = sectionOf(post, 'EventInfo')?.data.modifications;
    if (match?.teamName && ['teamsheet', 'result'].includes(post.type)) {
      title += isBold ? `<strong>${escape(match.teamName)}</strong>` : match.teamName;
    }
    if (match?.opponent) {
      title += ` vs ${escape(match.opponent)}`;
    }
    const profile = sectionOf(post, 'Profile');
    if (profile) {
      const { firstName = '', lastName = '' } = profile.data.modifications ?? {};
      const name = fullName({ firstName, lastName }) || this.language.text('Vimbly.home.noName');
      title += ` ${escape(name)}`;
    }
    return title;
  }

  /** A short text that distinguishes posts of the same type: the dates, the title or the team. */
  getSubtitle(post: VimblyPost): string {
    const days = sectionOf(post, 'Events')?.data.subHeading;
    return days || sectionOf(post, 'VideoTitle')?.data.title || sectionOf(post, 'Layout')?.data.title || '';
  }

  /** The name of a post for screen readers. */
  getPostName(post: VimblyPost): string {
    const kind = this.language.text(`Vimbly.builder.title.${post.type}`);
    return this.buildTitle(post, false).trim() || `${kind} ${this.getSubtitle(post)}`.trim();
  }

  /** The address of a post's thumbnail, or an empty text if it has none. */
  getThumbnailUrl({ directory, thumbnailFileName }: VimblyPost): string {
    return directory && thumbnailFileName
      ? `${Environment.mediaStorage}/${directory}/${thumbnailFileName}`
      : '';
  }

  /** Whether an image can be loaded within the time limit. */
  async testImage(address: string, timeLimit: number): Promise<boolean> {
    const image = new Image();
    return new Promise((resolve) => {
      const timer = setTimeout(() => answer(false), timeLimit);
      const answer = (isThere: boolean) => {
        clearTimeout(timer);
        resolve(isThere);
      };
      image.onload = () => answer(true);
      image.onerror = () => answer(false);
      image.src = address;
    });
  }

  /** The code of the club that a post belongs to, which may not be the current one. */
  getClubCode({ dravoVoucherId }: Pick<VimblyPost, 'dravoVoucherId'>): string | undefined {
    const clubs = this.account.clubService.getClubs();
    return clubs.find((club) => club.dravoVoucherId === dravoVoucherId)?.club;
  }

  private getList(authorId: number, dravoVoucherId: number) {
    const key = `${authorId}_${dravoVoucherId}`;
    const list = this.lists.get(key) ?? new BehaviorSubject<VimblyPost[] | undefined>(undefined);
    this.lists.set(key, list);
    return list;
  }

  /** Updates a post in all lists, without loading them again. */
  updateInLists(post: VimblyPost): void {
    const { vimblyPostId, userAccountId, dravoVoucherId } = post;
    this.ignoreEarlierReplies();
    // After a failure, the list would contain only this post, as if there were no others.
    if (this.hasFailed()) return;
    for (const [key, list] of this.lists) {
      const isKnown = list.value?.some((other) => other.vimblyPostId === vimblyPostId);
      if (isKnown) {
        list.next(list.value?.map((other) => (other.vimblyPostId === vimblyPostId ? post : other)));
      } else if (list.value && [`${userAccountId}_${dravoVoucherId}`, '-1_-1'].includes(key)) {
        list.next([post, ...list.value]);
      }
    }
  }

  /** Makes sure that lists which are requested from now on aren't answered with an outdated reply. */
  private ignoreEarlierReplies(): void {
    this.changeCount++;
    for (const key of this.lists.keys()) {
      this.cache.getSubject('findVimblyPosts', key).lastStart = 0;
    }
  }
}
