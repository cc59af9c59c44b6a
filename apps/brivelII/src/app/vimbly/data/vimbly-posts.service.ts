import { inject, Service, signal } from '@angular/core';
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

/** If two pages request the same list within this time, they share the reply. */
const LIST_CACHE_MS = 3000;
/** How long to wait for the latest version of a post. After that, the known version is used. */
const LATEST_POST_TIMEOUT_MS = 3000;
/** How long to wait for a thumbnail. */
const THUMBNAIL_TIMEOUT_MS = 90_000;
const listKeyOf = (authorId: number, dravoVoucherId: number) => `${authorId}_${dravoVoucherId}`;
function parseListKey(key: string): { authorId: number; dravoVoucherId: number } {
  const [authorId = -1, dravoVoucherId = -1] = key.split('_').map(Number);
  return { authorId, dravoVoucherId };
}
/** The key of the list with the posts of all authors in all clubs. */
const KEY_OF_ALL_POSTS = listKeyOf(-1, -1);

/** The server's answer if a post was deleted. */
const DELETED_MESSAGE = 'Successfully deleted VimblyPost';

/** Loads, saves and deletes the posts that people create for social media. */
@Service()
export class VimblyPostsService {
  private readonly account = inject(UserAccountService);
  private readonly socket = inject(WebsocketService);
  private readonly cache = inject(SocketSubjectCacheService);
  private readonly alerts = inject(AlertsService);
  private readonly loader = inject(LoaderService);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly language = inject(LanguageService);
  private readonly toasts = inject(ToastService);
  private readonly progress = inject(VimblyProgressService);

  /** The lists of posts by author and club. A list is undefined until it is loaded. */
  private readonly lists = new Map<string, BehaviorSubject<VimblyPost[] | undefined>>();
  /** Counts the changes of posts. If it changes while a list is loading, that list may be outdated. */
  private changeCount = 0;

  constructor() {
    inject(ClubService).beforeClubChange.subscribe(() => {
      for (const list of this.lists.values()) {
        list.next(undefined);
      }
    });
    this.socket.pushes('vimblyGenerate').subscribe(({ vimblyPost }) => {
      if (vimblyPost) {
        this.updateInLists(vimblyPost);
      }
    });
    // Deleting a photo or video also changes the posts that use it.
    inject(ClubMediaService).deletedIds.subscribe(() => this.reloadLists());
  }

  /** Loads all lists again, without reusing an earlier reply. */
  private reloadLists(): void {
    for (const [key, { value: posts }] of this.lists) {
      const { authorId, dravoVoucherId } = parseListKey(key);
      if (posts?.length) {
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

  /** The user's own posts in this club that have been generated. */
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

  /** True if a list couldn't be loaded, and the app has no earlier version of it. */
  readonly hasFailed = signal(false);

  /** Loads a list. Returns false if this failed. A reply that is younger than `cacheMs` is reused. */
  async findVimblyPosts(authorId: number, dravoVoucherId: number, cacheMs = LIST_CACHE_MS): Promise<boolean> {
    const list = this.getList(authorId, dravoVoucherId);
    const filters = {
      authorId: authorId && dravoVoucherId ? authorId : -1,
      dravoVoucherId: dravoVoucherId || -1,
      joinGallery: true as const,
    };
    const key = listKeyOf(authorId, dravoVoucherId);
    try {
      const { changeCount } = this;
      const { vimblyPosts } = await this.cache.request('findVimblyPosts', filters, key, cacheMs);
      const mayBeOutdated = changeCount !== this.changeCount;
      if (mayBeOutdated) return await this.findVimblyPosts(authorId, dravoVoucherId, cacheMs);

      list.next(vimblyPosts);
      this.hasFailed.set(false);
      return true;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      const hasChangedClub = error.reason === 'club';
      if (!hasChangedClub && !list.value) {
        this.showLoadError(list, error);
      }
      return false;
    }
  }

  private showLoadError(list: BehaviorSubject<VimblyPost[] | undefined>, error: RequestError): void {
    this.hasFailed.set(true);
    // Emit an empty list, so that the pages don't wait forever.
    list.next([]);
    if (isWorthReporting(error)) {
      void this.toasts.presentToast(error.message);
    }
  }

  /**
   * Loads the latest version of a post. The version in a notification may be outdated, for example because somebody was
   * tagged on a photo later.
   */
  async loadLatestVersion(post: VimblyPost): Promise<VimblyPost> {
    const { userAccountId, dravoVoucherId, vimblyPostId } = post;
    await withTimeout(this.findVimblyPosts(userAccountId, dravoVoucherId), LATEST_POST_TIMEOUT_MS);
    const latestPosts = this.getList(userAccountId, dravoVoucherId).value ?? [];
    return latestPosts.find((latestPost) => latestPost.vimblyPostId === vimblyPostId) ?? post;
  }

  /**
   * Saves a post in the club that it belongs to. If `base` is the version before the changes, other people's changes
   * are kept: see `mergePosts`.
   */
  async saveVimblyPost(post: VimblyPost, base?: VimblyPost): Promise<{ vimblyPost: VimblyPost }> {
    const club = this.getClubCode(post);
    const postToSave = postToSend(post);
    const answer = await this.socket.request('saveVimblyPost', { vimblyPost: postToSave }, { club });
    const serverPost = answer.vimblyPost;
    if (!answer.isOutdated) {
      this.updateInLists(serverPost);
      return { vimblyPost: serverPost };
    }

    // Somebody else has changed the post. Add their changes, and try again.
    if (!base) return this.saveVimblyPost({ ...postToSave, modified: serverPost.modified });
    const mergedPost = mergePosts(base, postToSave, serverPost);
    return this.saveVimblyPost(mergedPost, serverPost);
  }

  /** Deletes a post after a confirmation. Returns its id if it was deleted. */
  async deleteVimblyPost(post: VimblyPost): Promise<{ without?: number }> {
    const isConfirmed = await this.confirmDeletion(post);
    if (!isConfirmed) return {};
    const { offline } = await this.offlineCheck.checkNow();
    if (offline) return {};

    const club = this.getClubCode(post);
    const isDeleted = await this.loader.withLoader(() => this.deleteVimblyPostSS(post.vimblyPostId, club));
    return isDeleted ? { without: post.vimblyPostId } : {};
  }

  private confirmDeletion(post: VimblyPost): Promise<boolean> {
    const texts = 'Vimbly.builder.components.editMedia';
    const question = this.language.text(`${texts}.deletePostAlertMessage`);
    const thumbnailUrl = this.getThumbnailUrl(post);
    return this.alerts.confirm(
      `${texts}.deletePostAlertHeader`,
      thumbnailUrl ? markup`<img src="${thumbnailUrl}" alt=""><br>${question}` : question,
      `${texts}.deleteAlertDelete`,
      `${texts}.deleteAlertCancel`,
    );
  }

  /** Deletes a post without asking. If this fails, shows an error and returns false. */
  async deleteVimblyPostSS(vimblyPostId: number, club?: string): Promise<boolean> {
    const deletion = this.socket.request('deleteVimblyPost', { vimblyPostId }, { club });
    const answer = await toastOnError(this.toasts, deletion);
    if (!answer) {
      // The post may already have been deleted on another device, so load the lists again.
      this.reloadLists();
      return false;
    }
    if (answer.responseMessage !== DELETED_MESSAGE) return false;

    this.progress.decreaseProgress(vimblyPostId);
    this.ignoreEarlierReplies();
    for (const list of this.lists.values()) {
      const remainingPosts = list.value?.filter((post) => post.vimblyPostId !== vimblyPostId);
      list.next(remainingPosts);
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
    const { vimblyPost } = await this.socket.request(
      'makeVimblyPostThumbnail',
      { vimblyPostId, renderRequest, mimeType },
      { timeLimit: THUMBNAIL_TIMEOUT_MS, club },
    );
    this.updateInLists(vimblyPost);
    return vimblyPost;
  }

  /**
   * The title of a post, such as "Women’s 2nds vs Bramble Hill" or a player's name. With `isBold`, the result is HTML
   * with escaped names.
   */
  buildTitle(post: VimblyPost, isBold: boolean): string {
    const escape = isBold ? escapeMarkup : (text: string) => text;
    const { teamName = '', opponent = '' } = sectionOf(post, 'EventInfo')?.data.modifications ?? {};
    const showsTeam = post.type === 'teamsheet' || post.type === 'result';
    let title = '';
    if (teamName && showsTeam) {
      title += isBold ? `<strong>${escape(teamName)}</strong>` : teamName;
    }
    if (opponent) {
      title += ` vs ${escape(opponent)}`;
    }
    const profile = sectionOf(post, 'Profile');
    if (profile) {
      const { firstName = '', lastName = '' } = profile.data.modifications ?? {};
      const playerName = fullName({ firstName, lastName }) || this.language.text('Vimbly.home.noName');
      title += ` ${escape(playerName)}`;
    }
    return title;
  }

  /** A short text that distinguishes posts of the same type: the dates, the title or the team. */
  getSubtitle(post: VimblyPost): string {
    const dates = sectionOf(post, 'Events')?.data.subHeading;
    const videoTitle = sectionOf(post, 'VideoTitle')?.data.title;
    const team = sectionOf(post, 'Layout')?.data.title;
    return dates || videoTitle || team || '';
  }

  /** The name of a post for screen readers. */
  getPostName(post: VimblyPost): string {
    const title = this.buildTitle(post, false).trim();
    if (title) return title;
    const typeName = this.language.text(`Vimbly.builder.title.${post.type}`);
    return `${typeName} ${this.getSubtitle(post)}`.trim();
  }

  /** The address of a post's thumbnail, or an empty text if it has none. */
  getThumbnailUrl({ directory, thumbnailFileName }: VimblyPost): string {
    return directory && thumbnailFileName
      ? `${Environment.mediaStorage}/${directory}/${thumbnailFileName}`
      : '';
  }

  /** Whether an image can be loaded within the time limit. */
  async testImage(url: string, timeLimit: number): Promise<boolean> {
    const image = new Image();
    return new Promise((resolve) => {
      const timeout = setTimeout(() => resolve(false), timeLimit);
      const finish = (isLoaded: boolean) => {
        clearTimeout(timeout);
        resolve(isLoaded);
      };
      image.onload = () => finish(true);
      image.onerror = () => finish(false);
      image.src = url;
    });
  }

  /** The code of the club that a post belongs to, which may not be the current one. */
  getClubCode({ dravoVoucherId }: Pick<VimblyPost, 'dravoVoucherId'>): string | undefined {
    const clubs = this.account.clubService.getClubs();
    return clubs.find((club) => club.dravoVoucherId === dravoVoucherId)?.club;
  }

  /** The list of an author's posts in a club. It is created when it is first needed. */
  private getList(authorId: number, dravoVoucherId: number): BehaviorSubject<VimblyPost[] | undefined> {
    const key = listKeyOf(authorId, dravoVoucherId);
    const existingList = this.lists.get(key);
    if (existingList) return existingList;

    const newList = new BehaviorSubject<VimblyPost[] | undefined>(undefined);
    this.lists.set(key, newList);
    return newList;
  }

  /** Updates a post in all lists, without loading them again. A new post is added to its author's list. */
  updateInLists(changedPost: VimblyPost): void {
    const { vimblyPostId, userAccountId, dravoVoucherId } = changedPost;
    this.ignoreEarlierReplies();
    // After a failure, the lists are empty. With only this post in them, it would look as if there were no others.
    if (this.hasFailed()) return;

    const keysOfPost = [listKeyOf(userAccountId, dravoVoucherId), KEY_OF_ALL_POSTS];
    for (const [key, list] of this.lists) {
      const posts = list.value ?? [];
      const isListed = posts.some((post) => post.vimblyPostId === vimblyPostId);
      if (isListed) {
        list.next(posts.map((post) => (post.vimblyPostId === vimblyPostId ? changedPost : post)));
      } else if (list.value && keysOfPost.includes(key)) {
        list.next([changedPost, ...posts]);
      }
    }
  }

  /** Makes sure that nobody gets a list that was requested before the latest change. */
  private ignoreEarlierReplies(): void {
    this.changeCount++;
    for (const key of this.lists.keys()) {
      const cachedReply = this.cache.getSubject('findVimblyPosts', key);
      cachedReply.lastStart = 0;
    }
  }
}
