import {
  afterNextRender,
  Component,
  computed,
  DestroyRef,
  effect,
  inject,
  input,
  linkedSignal,
  signal,
} from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ClipboardService } from '@app/platform/data/clipboard.service';
import { FilesService } from '@app/platform/data/files.service';
import { LanguageService } from '@app/platform/data/language.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ShareService } from '@app/platform/data/share.service';
import { ToastService } from '@app/platform/data/toast.service';
import { toExternalUrl } from '@app/platform/data/urls';
import { ClubService } from '@app/session/data/club.service';
import { isWorthReporting } from '@app/session/data/request-error';
import { RequestError } from '@app/session/data/websocket.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService, tallSheet } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { Environment } from '@common/environment';
import { firstCaptionLine } from '@common/media';
import { postToSend } from '@common/posts/merge-posts';
import type { ClubMedia } from '@common/wire/media';
import type { VimblyPost } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { EMPTY, filter, from, map, merge, type Observable, switchMap } from 'rxjs';
import { LatestMatchesService } from '../data/latest-matches.service';
import { isVideoItem, mediaStorageUrl } from '../data/media-item';
import { PostListService } from '../data/post-list.service';
import { PostMatchService } from '../data/post-match.service';
import { memberIdsOn, photographedMemberIds, PublishedPeopleService } from '../data/published-people.service';
import { PostUpdater, sectionOf } from '../data/sections';
import { findRecentSocial, type ShareTarget, socialHandlesOf, socialOptions } from '../data/share-targets';
import { VimblyBuilderService } from '../data/vimbly-builder.service';
import { VimblyPostsService } from '../data/vimbly-posts.service';
import { type SharingInfo, VimblyService } from '../data/vimbly.service';
import { explainJoinGallery } from '../vimbly.screens';

/** Changes are saved when the user has changed nothing for this time. */
const SAVE_DELAY_MS = 30_000;

/** An empty image, to find out whether the browser can share files. */
const sampleFile = new File([], 'post.png', { type: 'image/png' });

const isChrome = () => /chrome/i.test(navigator.userAgent);

/** Shows the generated image or video, with options to choose where to share it. */
@Component({
  selector: 'app-vimbly-preview',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  templateUrl: './vimbly-preview.page.html',
  styleUrls: ['../posts-parts.css', './vimbly-preview.page.css'],
  // Save the changes when the user switches to another app, because the phone may close this page.
  host: { '(window:pagehide)': 'doSave()', '(document:visibilitychange)': 'doSave()' },
})
export class VimblyPreviewPage extends ModalScreen<'edit'> {
  private readonly alerts = inject(AlertsService);
  private readonly clipboard = inject(ClipboardService);
  private readonly files = inject(FilesService);
  private readonly language = inject(LanguageService);
  private readonly latestMatches = inject(LatestMatchesService);
  private readonly postMatches = inject(PostMatchService);
  private readonly modals = inject(ModalService);
  private readonly publicationCheck = inject(PublishedPeopleService);
  private readonly platform = inject(PlatformService);
  private readonly vimblyPosts = inject(VimblyPostsService);
  private readonly sharing = inject(ShareService);
  private readonly toasts = inject(ToastService);
  private readonly vimbly = inject(VimblyService);

  readonly vimblyPost = input<VimblyPost>();
  /** An image or video that belongs to no post, as an address or a file. */
  readonly videoData = input<string | Blob>();
  readonly imageData = input<string | Blob>();
  readonly clubMedia = input<ClubMedia>();
  readonly sharingInfo = input<SharingInfo>();
  /** The beginning of the text for sharing, such as "Result" or "Team Selection". */
  readonly type = input<string>();
  readonly formatType = input<string>();

  /** The post with the changes that are made on this page. */
  protected readonly post = linkedSignal(() => {
    const post = this.vimblyPost();
    return post && { ...post, socialHandles: socialHandlesOf(post) };
  });
  protected readonly media = computed(() => this.vimblyPost()?.generatedClubMedia ?? this.clubMedia());
  /** True if the club has changed the data of the post since it was generated, for example a score or a sponsor. */
  private readonly isCorrected = toSignal(
    toObservable(this.vimblyPost).pipe(
      switchMap((post) => (post ? this.watchCorrections(post) : EMPTY)),
      map(() => true),
    ),
  );
  /** The last part of the translation key for the reason why the image or video is outdated, or an empty text. */
  protected readonly outdatedReason = computed(() => {
    const { status, generatedClubMedia, vimblyPostId } = this.vimblyPost() ?? {};
    if (status === 'Generating') return 'madeAnew';
    if (status === 'Draft' && generatedClubMedia) return 'changedSince';
    // The post may also have become a draft again, for example because a photo on it was deleted from the library.
    const latestPost = this.recentPosts()?.find((post) => post.vimblyPostId === vimblyPostId);
    return this.isCorrected() || latestPost?.status === 'Draft' ? 'corrected' : '';
  });
  private readonly matchId = computed(() => {
    const post = this.vimblyPost();
    return post && sectionOf(post, 'EventInfo')?.data.eventFixtureId;
  });
  protected readonly isCalledOff = toSignal(
    toObservable(this.matchId).pipe(switchMap((id) => this.postMatches.watchIsCancelled(id))),
  );
  protected readonly isVideo = computed(() => {
    const item = this.media();
    return item ? isVideoItem(item) : !!this.videoData();
  });
  protected readonly isReel = computed(() =>
    /^reel$/i.test(this.vimblyPost()?.format ?? this.formatType() ?? ''),
  );
  /** Smaller versions of a video. */
  protected readonly smallerVideos = computed(() =>
    (this.media()?.previewFileLocations ?? []).map(({ path, ext }) => ({
      source: mediaStorageUrl(path),
      type: `video/${ext}`,
    })),
  );
  protected readonly posterUrl = computed(() => {
    const item = this.media();
    return item && this.smallerVideos().length ? mediaStorageUrl(`${item.thumbsDirectory}/b.png`) : '';
  });
  /** The address of the image or video. The address of a file is only valid while this page is open. */
  protected readonly mediaUrl = computed(() => {
    const item = this.media();
    if (item) return mediaStorageUrl(item.originalFileLocation);
    const data = this.videoData() ?? this.imageData();
    return data instanceof Blob ? URL.createObjectURL(data) : (data ?? '');
  });
  /** The video starts by itself. When it has played to the end, its controls appear. */
  protected readonly hasEnded = signal(false);

  /** The texts for sharing, and the page to link to. */
  private readonly sharingDetails = computed((): SharingInfo | undefined => {
    const post = this.vimblyPost();
    if (!post) return this.sharingInfo();

    const title = firstCaptionLine(this.media()?.caption);
    const clubPage = `${Environment.webHost}/club/${this.club().club}`;
    const eventId = sectionOf(post, 'EventInfo')?.data.eventFixtureId;
    const eventUrl = eventId ? `${clubPage}/event/${eventId}` : clubPage;
    return { title, description: title, eventUrl };
  });
  /**
   * The address of the match's page, which is added to the text for sharing. It stays empty if the caption already has
   * a link.
   */
  private readonly matchPageUrl = signal('');
  protected readonly sharingText = computed(() => {
    const item = this.media();
    if (item) return [item.caption, this.matchPageUrl()].filter(Boolean).join('\n');

    const { description = '', eventUrl = '' } = this.sharingInfo() ?? {};
    if (!description && !eventUrl) return '';
    return `${this.type() ?? ''}: ${description} #brivel_chat\n${eventUrl}`.trim();
  });
  /** The title for screen readers. */
  protected readonly title = computed(
    () => this.sharingDetails()?.title || firstCaptionLine(this.sharingText()),
  );
  protected readonly showText = computed(() => !!this.sharingDetails()?.eventUrl && !!this.sharingText());
  protected readonly doCopyToClipboard = signal(true);

  /** True if the post was made with the builder, and no builder is open at the moment. */
  protected readonly showEdit = computed(() => !!this.vimblyPost()?.sections.length && !this.isOverBuilder);
  private readonly isOverBuilder = inject(VimblyBuilderService).isBuilderOpen;
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  protected readonly isProductClub = computed(() => this.club().club === 'brivel');
  private readonly recentPosts = toSignal(inject(PostListService).watchPosts());

  protected readonly socialOptions = socialOptions;
  /** The network whose account is being edited, and the typed name. */
  protected readonly editDetailLabel = signal('');
  protected readonly typedAccount = signal('');
  /** Suggests accounts that were entered before for the same network. */
  protected readonly editDetailOptions = computed(() => {
    const network = this.editDetailLabel();
    if (!network) return [];
    const typedAccount = this.typedAccount();
    const searchedText = typedAccount.trim().toLowerCase();
    const recentAccounts = findRecentSocial(this.recentPosts() ?? [], network);
    const suggestions = recentAccounts.filter(
      (account) => account.toLowerCase().includes(searchedText) && account !== typedAccount,
    );
    return suggestions.slice(0, 4);
  });

  /** On a computer, the file is downloaded. On a phone, it is shared with other apps. */
  protected readonly isDesktop = !this.platform.isNative && !inject(ResolutionService).isMobileResolution;
  /**
   * True if the browser saves the file directly. A single message then mentions both the download and the copied text.
   */
  private readonly savesFiles =
    !this.platform.isNative &&
    (this.isDesktop ? !isChrome() : !navigator.canShare?.({ files: [sampleFile] }));
  private downloadMessage: 'downloaded' | 'downloadedCopied' = 'downloaded';
  /** The file is loaded in advance, because browsers only allow sharing during a tap. */
  private preloadedFile?: Promise<File | undefined>;

  private hasChange = false;
  /** The version of the post that was last sent to the server. */
  private lastSentPost?: VimblyPost;
  private saveTimer?: ReturnType<typeof setTimeout>;

  /** Copies the text, and shares the image or video. */
  protected readonly share = new Task(async () => {
    // Copy the text first, because browsers allow this only during the tap.
    await this.copySharingText();
    const post = this.vimblyPost();
    if (post && !(await this.confirmPeopleOn(post))) return;

    const file = this.isDesktop ? undefined : await (this.preloadedFile ?? this.fetchFile());
    if (file) {
      await this.shareOrSave(file);
    } else {
      await this.downloadFile(this.mediaUrl());
    }
  });

  constructor() {
    super();
    afterNextRender(() => void this.loadMatchPageUrl());
    effect(() => {
      if (this.mediaUrl() && !this.isDesktop) {
        this.preloadedFile = this.fetchFile();
      }
    });
    inject(DestroyRef).onDestroy(() => {
      void this.doSave();
      if (this.mediaUrl().startsWith('blob:')) {
        URL.revokeObjectURL(this.mediaUrl());
      }
      void this.files.deleteTemporaryCopy(this.getFileName());
    });
  }

  /** Emits when the club changes something that is on the post, or if it has removed a sponsor. */
  private watchCorrections(post: VimblyPost): Observable<unknown> {
    const removedSponsors = from(this.latestMatches.findRemovedSponsors(post, this.club())).pipe(
      filter(({ length }) => length > 0),
    );
    const changes = this.latestMatches.watchPost(new PostUpdater(post), this.club());
    return merge(removedSponsors, changes);
  }

  /**
   * Checks again whether the people on the post may be published. After it was generated, somebody may have left the
   * club, withdrawn their consent or been tagged on a photo.
   */
  private async confirmPeopleOn(openedPost: VimblyPost): Promise<boolean> {
    const post = await this.vimblyPosts.loadLatestVersion(openedPost);
    return this.publicationCheck.confirmPublication(memberIdsOn(post), {
      vimblyPostId: post.vimblyPostId,
      isSharing: true,
      photographedIds: photographedMemberIds(post),
    });
  }

  /** Copies the text if the user has chosen this. If the browser doesn't allow it, only the file is shared. */
  private async copySharingText(): Promise<void> {
    this.downloadMessage = 'downloaded';
    if (!this.showText() || !this.doCopyToClipboard()) return;

    const text = this.sharingText();
    const message = this.savesFiles ? undefined : text;
    try {
      await this.clipboard.write({ string: text }, message);
      this.downloadMessage = 'downloadedCopied';
    } catch {
      // The text wasn't copied, so the message only mentions the download.
    }
  }

  private async shareOrSave(file: File): Promise<void> {
    const canShare = !this.platform.isNative && navigator.canShare?.({ files: [file] });
    if (canShare) {
      await this.sharing.shareFile(file, this.sharingDetails()?.title || file.name);
      return;
    }
    await this.files.save(file.name, file);
    if (!this.platform.isNative) {
      await this.showDownloadMessage();
    }
  }

  /** Publishes the page of the match, unless the caption already has a link. */
  private async loadMatchPageUrl(): Promise<void> {
    const post = this.vimblyPost();
    const hasLinkInCaption = !!this.media()?.caption?.includes('://');
    if (!post || hasLinkInCaption) return;

    const match = await this.postMatches.getMatch(post);
    if (match) {
      const pageUrl = await this.postMatches.publishMatchPage(match, this.club().club);
      this.matchPageUrl.set(pageUrl ?? '');
    }
  }

  protected openFeedback(event: Event): Promise<void> {
    return this.vimbly.feedback(event);
  }

  /** Saves the changes first, because the builder loads the saved post. */
  protected async openInBuilder(): Promise<void> {
    await this.doSave();
    await this.close('edit');
  }

  /** Selects or deselects a network. If its account is still missing, the field to enter it opens. */
  protected toggleOnOff({ label: network }: ShareTarget): void {
    const socialHandle = this.getSocialHandle(network);
    const isSelected = !socialHandle.onOff;
    if (isSelected && !socialHandle.detail) {
      this.editDetail(network);
    } else {
      this.editDetailLabel.set('');
    }
    this.changeSocialHandle(network, { ...socialHandle, onOff: isSelected });
  }

  private changeSocialHandle(network: string, socialHandle: { onOff: boolean; detail: string }): void {
    this.changePost({ socialHandles: { ...this.post()?.socialHandles, [network]: socialHandle } });
  }

  protected editDetail(network: string): void {
    this.editDetailLabel.set(network);
    this.typedAccount.set(this.getSocialHandle(network).detail);
  }

  protected cancelEdit(): void {
    this.editDetailLabel.set('');
  }

  protected editDetailDone(): void {
    const network = this.editDetailLabel();
    const account = this.typedAccount().trim();
    this.changeSocialHandle(network, { ...this.getSocialHandle(network), detail: account });
    this.editDetailLabel.set('');
  }

  protected getSocialHandle(network: string) {
    return this.post()?.socialHandles[network] ?? { onOff: false, detail: '' };
  }

  protected joinGallery(joinGallery: boolean): void {
    if (joinGallery !== this.post()?.joinGallery) {
      this.changePost({ joinGallery });
    }
  }

  protected async explainJoinGallery(event: Event): Promise<void> {
    event.stopPropagation();
    const answer = await this.modals.open(explainJoinGallery, {}, tallSheet);
    if (answer === 'yes') {
      this.joinGallery(true);
    }
  }

  private changePost(change: Partial<VimblyPost>): void {
    this.post.update((post) => post && { ...post, ...change });
    this.hasChange = true;
    clearTimeout(this.saveTimer);
    this.saveTimer = setTimeout(() => void this.doSave(), SAVE_DELAY_MS);
  }

  /** Saves the changes that were made on this page, and keeps other people's changes. */
  protected async doSave(): Promise<void> {
    clearTimeout(this.saveTimer);
    const post = this.post();
    const previousPost = this.lastSentPost ?? this.vimblyPost();
    if (!this.hasChange || !post || !previousPost) return;

    this.hasChange = false;
    this.lastSentPost = post;
    try {
      await this.vimblyPosts.saveVimblyPost(post, postToSend(previousPost));
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      this.hasChange = true;
      this.lastSentPost = previousPost;
      if (isWorthReporting(error)) {
        await this.toasts.presentToast(error.message);
      }
    }
  }

  private getFileName(): string {
    const { originalFileName, mimeType } = this.media() ?? {};
    if (originalFileName) return originalFileName;
    const defaultExtension = this.isVideo() ? 'mp4' : 'png';
    const extension = mimeType?.split('/')[1] ?? defaultExtension;
    return `${this.sharingInfo()?.title || 'post'}.${extension}`;
  }

  private async fetchFile(): Promise<File | undefined> {
    try {
      const response = await fetch(this.mediaUrl());
      if (!response.ok) return undefined;
      const content = await response.blob();
      return new File([content], this.getFileName(), { type: this.media()?.mimeType ?? content.type });
    } catch {
      return undefined;
    }
  }

  private showDownloadMessage(): Promise<void> {
    const message = this.savesFiles ? this.downloadMessage : 'downloaded';
    return this.toasts.presentToast(`Vimbly.builder.preview.${message}`);
  }

  /** Downloads a file. Chrome may block automatic downloads, so an alert there has a link to tap. */
  private async downloadFile(fileUrl: string): Promise<void> {
    const href = fileUrl.startsWith('blob:') ? fileUrl : toExternalUrl(fileUrl);
    const isSafeUrl = !!href && /^(https?|blob):/.test(href);
    if (!isSafeUrl) return;

    const link = Object.assign(document.createElement('a'), { href, download: this.getFileName() });
    if (isChrome()) {
      await this.showDownloadLink(link);
    } else {
      link.click();
      await this.showDownloadMessage();
    }
  }

  private async showDownloadLink(link: HTMLAnchorElement): Promise<void> {
    link.className = 'chip due';
    link.textContent = this.language.text('Vimbly.builder.preview.clickToDownload');
    const explanation = document.createElement('small');
    explanation.textContent = this.language.text('Vimbly.builder.preview.whyPopUp');
    const paragraph = document.createElement('p');
    paragraph.append(link, document.createElement('br'), explanation);

    const alert = await this.alerts.create({
      header: 'Vimbly.builder.preview.download',
      message: 'Vimbly.builder.preview.documentReady',
      buttons: ['Close'],
    });
    await alert.present();
    alert.querySelector('.alert-message')?.append(paragraph);
    link.addEventListener('click', () => void alert.dismiss());
    await alert.onDidDismiss();
  }
}
