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
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { Environment } from '@common/environment';
import { firstCaptionLine } from '@common/media';
import { postToSend } from '@common/posts/merge-posts';
import type { ClubMedia } from '@common/wire/media';
import type { VimblyPost } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { EMPTY, filter, from, map, merge, switchMap } from 'rxjs';
import { LatestMatchesService } from '../data/latest-matches.service';
import { tallSheet } from '../data/looks';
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

/** The delay between the last change and saving, in milliseconds. */
const SAVE_DELAY_MS = 30_000;

const sampleFile = new File([], 'post.png', { type: 'image/png' });

const isChrome = () => /chrome/i.test(navigator.userAgent);

/** Shows the generated image or video, with options to choose where to share it. */
@Component({
  selector: 'app-vimbly-preview',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  templateUrl: './vimbly-preview.page.html',
  styleUrls: ['../posts-parts.css', './vimbly-preview.page.css'],
  // Save the changes when the person switches to another app, because the phone may close this page.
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
  /** The beginning of the suggested text. */
  readonly type = input<string>();
  readonly formatType = input<string>();

  /** The post with the changes that are made here. */
  protected readonly post = linkedSignal(() => {
    const post = this.vimblyPost();
    return post && { ...post, socialHandles: socialHandlesOf(post) };
  });
  protected readonly media = computed(() => this.vimblyPost()?.generatedClubMedia ?? this.clubMedia());
  /** True if the data of the post has changed since, for example a score or a sponsor. */
  private readonly isCorrected = toSignal(
    toObservable(this.vimblyPost).pipe(
      switchMap((post) => {
        if (!post) return EMPTY;
        const former = from(this.latestMatches.findRemovedSponsors(post, this.club())).pipe(
          filter(({ length }) => length > 0),
        );
        return merge(former, this.latestMatches.watchPost(new PostUpdater(post), this.club()));
      }),
      map(() => true),
    ),
  );
  /** The reason why the image or video is outdated, or an empty text. */
  protected readonly outdatedReason = computed(() => {
    const { status, generatedClubMedia, vimblyPostId } = this.vimblyPost() ?? {};
    if (status === 'Generating') return 'madeAnew';
    if (status === 'Draft' && generatedClubMedia) return 'changedSince';
    // Something else may have changed the post, for example if a photo on it was deleted from the library.
    const latest = this.recentPosts()?.find((post) => post.vimblyPostId === vimblyPostId);
    return this.isCorrected() || latest?.status === 'Draft' ? 'corrected' : '';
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
  /** True once the video has played to the end. It starts by itself, and then the person can control it. */
  protected readonly hasEnded = signal(false);

  /** The texts for sharing, and the page to link to. */
  private readonly sharingDetails = computed((): SharingInfo | undefined => {
    const post = this.vimblyPost();
    if (!post) return this.sharingInfo();

    const { club } = this.club();
    const id = sectionOf(post, 'EventInfo')?.data.eventFixtureId;
    const title = firstCaptionLine(this.media()?.caption);
    const page = `${Environment.webHost}/club/${club}`;
    return { title, description: title, eventUrl: id ? `${page}/event/${id}` : page };
  });
  /**
   * The address of the match's page, once it is published. Images from the first templates already have it in their
   * caption.
   */
  private readonly matchPageUrl = signal('');
  protected readonly sharingText = computed(() => {
    const item = this.media();
    if (item) return [item.caption, this.matchPageUrl()].filter(Boolean).join('\n');
    const { description = '', eventUrl = '' } = this.sharingInfo() ?? {};
    return description || eventUrl
      ? `${this.type() ?? ''}: ${description} #brivel_chat\n${eventUrl}`.trim()
      : '';
  });
  /** The title for screen readers. */
  protected readonly title = computed(
    () => this.sharingDetails()?.title || firstCaptionLine(this.sharingText()),
  );
  protected readonly showText = computed(() => !!this.sharingDetails()?.eventUrl && !!this.sharingText());
  protected readonly doCopyToClipboard = signal(true);

  /**
   * Whether the post can be edited. This isn't possible if it was made without the builder, or if a builder is already
   * open.
   */
  protected readonly showEdit = computed(() => !!this.vimblyPost()?.sections.length && !this.isOverBuilder);
  private readonly isOverBuilder = inject(VimblyBuilderService).isBuilderOpen;
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  protected readonly isProductClub = computed(() => this.club().club === 'brivel');
  private readonly recentPosts = toSignal(inject(PostListService).watchPosts());

  protected readonly socialOptions = socialOptions;
  /** The network whose account is being edited, and the typed name. */
  protected readonly editDetailLabel = signal('');
  protected readonly typedAccount = signal('');
  protected readonly editDetailOptions = computed(() => {
    const label = this.editDetailLabel();
    const typed = this.typedAccount().trim().toLowerCase();
    const known = label ? findRecentSocial(this.recentPosts() ?? [], label) : [];
    return known
      .filter((name) => name.toLowerCase().includes(typed) && name !== this.typedAccount())
      .slice(0, 4);
  });

  /** On a computer, the file is downloaded. On a phone, it is shared with other apps. */
  protected readonly isDesktop = !this.platform.isNative && !inject(ResolutionService).isMobileResolution;
  /** True if the file is saved directly. A single message then reports the download and the copied text. */
  private readonly savesFiles =
    !this.platform.isNative &&
    (this.isDesktop ? !isChrome() : !navigator.canShare?.({ files: [sampleFile] }));
  private downloadMessage: 'downloaded' | 'downloadedCopied' = 'downloaded';
  /** The file is loaded in advance, because browsers only allow sharing directly after a tap. */
  private preloadedFile?: Promise<File | undefined>;

  private hasChange = false;
  /** The version of the post that was last sent to the server. */
  private lastSentPost?: VimblyPost;
  private saveTimer?: ReturnType<typeof setTimeout>;

  /** Copies the text, and shares the image or video. */
  protected readonly share = new Task(async () => {
    const opened = this.vimblyPost();
    // Check again who is on the post. Somebody may have left the club, withdrawn their consent, or been tagged since.
    if (opened) {
      const post = await this.vimblyPosts.loadLatestVersion(opened);
      const { vimblyPostId } = post;
      const about = { vimblyPostId, isMade: true, photographed: photographedMemberIds(post) };
      if (!(await this.publicationCheck.confirmPublication(memberIdsOn(post), about))) return;
    }
    const text = this.sharingText();
    this.downloadMessage = 'downloaded';
    if (this.showText() && this.doCopyToClipboard()) {
      const said = this.savesFiles ? undefined : text;
      const copied = this.clipboard.write({ string: text }, said).then(() => 'downloadedCopied' as const);
      // Without permission to copy the text, only the file is shared.
      this.downloadMessage = await copied.catch(() => 'downloaded' as const);
    }
    if (this.isDesktop) return this.downloadFile(this.mediaUrl());

    const file = await (this.preloadedFile ?? this.fetchFile());
    if (!file) return this.downloadFile(this.mediaUrl());

    const canShare = !this.platform.isNative && navigator.canShare?.({ files: [file] });
    if (canShare) {
      await this.sharing.shareFile(file, this.sharingDetails()?.title || file.name);
    } else {
      await this.files.save(file.name, file);
      if (!this.platform.isNative) {
        await this.showDownloadMessage();
      }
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

  private async loadMatchPageUrl(): Promise<void> {
    const [post, { caption = '' } = {}] = [this.vimblyPost(), this.media()];
    const match = post && !caption.includes('://') ? await this.postMatches.getMatch(post) : undefined;
    if (match) {
      this.matchPageUrl.set((await this.postMatches.publishMatchPage(match, this.club().club)) ?? '');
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

  protected toggleOnOff({ label }: ShareTarget): void {
    const handle = this.getSocialHandle(label);
    const onOff = !handle.onOff;
    if (onOff && !handle.detail) {
      this.editDetail(label);
    } else {
      this.editDetailLabel.set('');
    }
    this.changePost({ socialHandles: { ...this.post()?.socialHandles, [label]: { ...handle, onOff } } });
  }

  protected editDetail(label: string): void {
    this.editDetailLabel.set(label);
    this.typedAccount.set(this.getSocialHandle(label).detail);
  }

  protected cancelEdit(): void {
    this.editDetailLabel.set('');
  }

  protected editDetailDone(): void {
    const label = this.editDetailLabel();
    const handle = { ...this.getSocialHandle(label), detail: this.typedAccount().trim() };
    this.changePost({ socialHandles: { ...this.post()?.socialHandles, [label]: handle } });
    this.editDetailLabel.set('');
  }

  protected getSocialHandle(label: string) {
    return this.post()?.socialHandles[label] ?? { onOff: false, detail: '' };
  }

  protected joinGallery(joinGallery: boolean): void {
    if (joinGallery !== this.post()?.joinGallery) {
      this.changePost({ joinGallery });
    }
  }

  protected async explainJoinGallery(event: Event): Promise<void> {
    event.stopPropagation();
    if ((await this.modals.open(explainJoinGallery, {}, tallSheet)) === 'yes') {
      this.joinGallery(true);
    }
  }

  private changePost(change: Partial<VimblyPost>): void {
    this.post.update((post) => post && { ...post, ...change });
    this.hasChange = true;
    clearTimeout(this.saveTimer);
    this.saveTimer = setTimeout(() => void this.doSave(), SAVE_DELAY_MS);
  }

  /** Saves the changes made here, and keeps other people's changes. */
  protected async doSave(): Promise<void> {
    clearTimeout(this.saveTimer);
    const [post, before] = [this.post(), this.lastSentPost ?? this.vimblyPost()];
    if (!this.hasChange || !post || !before) return;

    this.hasChange = false;
    this.lastSentPost = post;
    try {
      await this.vimblyPosts.saveVimblyPost(post, postToSend(before));
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      this.hasChange = true;
      this.lastSentPost = before;
      if (isWorthReporting(error)) {
        await this.toasts.presentToast(error.message);
      }
    }
  }

  private getFileName(): string {
    const { originalFileName, mimeType } = this.media() ?? {};
    const extension = mimeType?.split('/')[1] ?? (this.isVideo() ? 'mp4' : 'png');
    return originalFileName || `${this.sharingInfo()?.title || 'post'}.${extension}`;
  }

  private async fetchFile(): Promise<File | undefined> {
    try {
      const answer = await fetch(this.mediaUrl());
      if (!answer.ok) return undefined;
      const content = await answer.blob();
      return new File([content], this.getFileName(), { type: this.media()?.mimeType ?? content.type });
    } catch {
      return undefined;
    }
  }

  private showDownloadMessage(): Promise<void> {
    return this.toasts.presentToast(
      `Vimbly.builder.preview.${this.savesFiles ? this.downloadMessage : 'downloaded'}`,
    );
  }

  /** Downloads the file with a link, because some browsers block automatic downloads. */
  private async downloadFile(source: string): Promise<void> {
    const href = source.startsWith('blob:') ? source : toExternalUrl(source);
    if (!href || !/^(https?|blob):/.test(href)) return;

    const link = Object.assign(document.createElement('a'), { href, download: this.getFileName() });
    if (!isChrome()) {
      link.click();
      return this.showDownloadMessage();
    }

    link.className = 'chip due';
    link.textContent = this.language.text('Vimbly.builder.preview.clickToDownload');
    const note = document.createElement('small');
    note.textContent = this.language.text('Vimbly.builder.preview.whyPopUp');
    const holder = document.createElement('p');
    holder.append(link, document.createElement('br'), note);
    const alert = await this.alerts.create({
      header: 'Vimbly.builder.preview.download',
      message: 'Vimbly.builder.preview.documentReady',
      buttons: ['Close'],
    });
    await alert.present();
    alert.querySelector('.alert-message')?.append(holder);
    link.addEventListener('click', () => void alert.dismiss());
    await alert.onDidDismiss();
  }
}
