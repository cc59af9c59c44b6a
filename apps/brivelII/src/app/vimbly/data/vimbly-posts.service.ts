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

/** Two screens that ask for the same list within this time share its answer. */
const BETWEEN_LISTS = 3000;
/** Without a connection what is known has to do. */
const PATIENCE = 3000;
/** Nobody waits longer for a thumbnail. */
const THUMBNAIL_LIMIT = 90_000;
const DELETED = 'Successfully deleted VimblyPost';

/** What people make for the club's social media. */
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

  /** By author and club; undefined until they are known. */
  private readonly lists = new Map<string, BehaviorSubject<VimblyPost[] | undefined>>();
  /** How often a post was changed since the app started. */
  private changes = 0;

  constructor() {
    inject(ClubService).beforeClubChange.subscribe(() => {
      for (const list of this.lists.values()) {
        list.next(undefined);
      }
    });
    this.wss.pushes('vimblyGenerate').subscribe(({ vimblyPost }) => vimblyPost && this.keep(vimblyPost));
    // What showed it has changed with that.
    inject(ClubMediaService).deleted.subscribe(() => this.refresh());
  }

  private refresh(): void {
    for (const [key, { value }] of this.lists) {
      const [authorId = -1, dravoVoucherId = -1] = key.split('_').map(Number);
      if (value?.length) {
        void this.findVimblyPosts(authorId, dravoVoucherId, 0);
      }
    }
  }

  /** The posts of an author in a club, -1 and -1 for all. With `refresh` they are asked for at once. */
  allSocialPostsSub(
    authorId: number,
    dravoVoucherId: number,
    refresh = false,
  ): Observable<VimblyPost[] | undefined> {
    return defer(() => {
      const list = this.list(authorId, dravoVoucherId);
      if (refresh || !list.value) {
        void this.findVimblyPosts(authorId, dravoVoucherId);
      }
      return list;
    });
  }

  /** The person's own in this club, of which something was made. */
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

  /** The last list that was asked for didn't come, and none was known. */
  readonly hasFailed = signal(false);

  /** False when the list didn't come. An answer that isn't older than `window` may be shared. */
  async findVimblyPosts(authorId: number, dravoVoucherId: number, window = BETWEEN_LISTS): Promise<boolean> {
    const list = this.list(authorId, dravoVoucherId);
    const asked = {
      authorId: authorId && dravoVoucherId ? authorId : -1,
      dravoVoucherId: dravoVoucherId || -1,
      joinGallery: true as const,
    };
    const key = `${authorId}_${dravoVoucherId}`;
    try {
      const { changes } = this;
      const { vimblyPosts } = await this.cache.request('findVimblyPosts', asked, key, window);
      // The answer may be older than what was changed while it was on its way.
      if (changes !== this.changes) return await this.findVimblyPosts(authorId, dravoVoucherId, window);
      list.next(vimblyPosts);
      this.hasFailed.set(false);
      return true;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      if (error.reason === 'club' || list.value) return false;
      this.hasFailed.set(true);
      // Who waits for the list goes on without it.
      list.next([]);
      if (isWorthReporting(error)) {
        void this.toasts.presentToast(error.message);
      }
      return false;
    }
  }

  /** A post as it is now. A notification has it as it was made: somebody may have been named on its photo since. */
  async latest(post: VimblyPost): Promise<VimblyPost> {
    const { userAccountId, dravoVoucherId, vimblyPostId } = post;
    await withTimeout(this.findVimblyPosts(userAccountId, dravoVoucherId), PATIENCE);
    const known = this.list(userAccountId, dravoVoucherId).value ?? [];
    return known.find((one) => one.vimblyPostId === vimblyPostId) ?? post;
  }

  /**
   * Stores a post, in the club that it belongs to. What somebody else changed meanwhile stays when `base` tells how the
   * post was before: see `mergePosts`.
   */
  async saveVimblyPost(post: VimblyPost, base?: VimblyPost): Promise<{ vimblyPost: VimblyPost }> {
    let [sent, before] = [postToSend(post), base];
    for (;;) {
      const { vimblyPost, isOutdated } = await this.wss.request(
        'saveVimblyPost',
        { vimblyPost: sent },
        { club: this.clubOf(post) },
      );
      if (!isOutdated) {
        this.keep(vimblyPost);
        return { vimblyPost };
      }
      sent = before
        ? postToSend(mergePosts(before, sent, vimblyPost))
        : { ...sent, modified: vimblyPost.modified };
      before = before && vimblyPost;
    }
  }

  /** Asks first. Answers with the id of what is gone. */
  async deleteVimblyPost(post: VimblyPost): Promise<{ without?: number }> {
    const texts = 'Vimbly.builder.components.editMedia';
    const words = this.language.text(`${texts}.deletePostAlertMessage`);
    const img = this.thumbnail(post);
    const isSure = await this.alerts.confirm(
      `${texts}.deletePostAlertHeader`,
      img ? markup`<img src="${img}" alt=""><br>${words}` : words,
      `${texts}.deleteAlertDelete`,
      `${texts}.deleteAlertCancel`,
    );
    if (!isSure) return {};
    if ((await this.offlineCheck.checkNow()).offline) return {};

    const isDeleted = await this.loader.withLoader(() =>
      this.deleteVimblyPostSS(post.vimblyPostId, this.clubOf(post)),
    );
    return isDeleted ? { without: post.vimblyPostId } : {};
  }

  /** False when the server refused, which the person was told. */
  async deleteVimblyPostSS(vimblyPostId: number, club?: string): Promise<boolean> {
    try {
      const { responseMessage } = await this.wss.request('deleteVimblyPost', { vimblyPostId }, { club });
      if (responseMessage !== DELETED) return false;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      if (isWorthReporting(error)) {
        void this.toasts.presentToast(error.message);
      }
      // It may have been deleted elsewhere before.
      this.refresh();
      return false;
    }
    this.progress.decreaseProgress(vimblyPostId);
    this.forgetAnswers();
    for (const list of this.lists.values()) {
      list.next(list.value?.filter((post) => post.vimblyPostId !== vimblyPostId));
    }
    return true;
  }

  /** Answers with the post and its new thumbnail, and fails in the words of the render service. */
  async makeVimblyPostThumbnail(
    renderRequest: RenderFields,
    mimeType: string,
    vimblyPostId: number,
    club?: string,
  ): Promise<VimblyPost> {
    const asked = { vimblyPostId, renderRequest, mimeType };
    const options = { timeLimit: THUMBNAIL_LIMIT, club };
    const { vimblyPost } = await this.wss.request('makeVimblyPostThumbnail', asked, options);
    this.keep(vimblyPost);
    return vimblyPost;
  }

  /** "Women’s 2nds vs Bramble Hill", or whom it shows. In bold it is markup, with all names escaped. */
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

  /** Tells a post without such a title from others of its kind: its days, its title or its team. */
  aboutOf(post: VimblyPost): string {
    const days = sectionOf(post, 'Events')?.data.subHeading;
    return days || sectionOf(post, 'VideoTitle')?.data.title || sectionOf(post, 'Layout')?.data.title || '';
  }

  /** For who can't see it. */
  nameOf(post: VimblyPost): string {
    const kind = this.language.text(`Vimbly.builder.title.${post.type}`);
    return this.buildTitle(post, false).trim() || `${kind} ${this.aboutOf(post)}`.trim();
  }

  /** Where a post's picture lies; nothing while it has none. */
  thumbnail({ directory, thumbnailFileName }: VimblyPost): string {
    return directory && thumbnailFileName
      ? `${Environment.mediaStorage}/${directory}/${thumbnailFileName}`
      : '';
  }

  /** Whether a picture can be shown. */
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

  /** The club that a post belongs to, whatever club the person has turned to. */
  clubOf({ dravoVoucherId }: Pick<VimblyPost, 'dravoVoucherId'>): string | undefined {
    const clubs = this.account.clubService.getClubs();
    return clubs.find((club) => club.dravoVoucherId === dravoVoucherId)?.club;
  }

  private list(authorId: number, dravoVoucherId: number) {
    const key = `${authorId}_${dravoVoucherId}`;
    const list = this.lists.get(key) ?? new BehaviorSubject<VimblyPost[] | undefined>(undefined);
    this.lists.set(key, list);
    return list;
  }

  /** The lists show what the server said of a post without being asked for again. */
  keep(post: VimblyPost): void {
    const { vimblyPostId, userAccountId, dravoVoucherId } = post;
    this.forgetAnswers();
    // It would stand there as if there were no others.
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

  /** Who asks for a list from now on isn't told how it was before. */
  private forgetAnswers(): void {
    this.changes++;
    for (const key of this.lists.keys()) {
      this.cache.getSubject('findVimblyPosts', key).lastStart = 0;
    }
  }
}
