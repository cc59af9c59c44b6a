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
import { isVideoItem, storedAt } from '../data/media-item';
import { PostListService } from '../data/post-list.service';
import { PostMatchService } from '../data/post-match.service';
import { peopleOn, photographedOn, PublishedPeopleService } from '../data/published-people.service';
import { PostUpdater, sectionOf } from '../data/sections';
import { findRecentSocial, handlesOf, type ShareTarget, socialOptions } from '../data/share-targets';
import { VimblyBuilderService } from '../data/vimbly-builder.service';
import { VimblyPostsService } from '../data/vimbly-posts.service';
import { type SharingInfo, VimblyService } from '../data/vimbly.service';
import { explainJoinGallery } from '../vimbly.screens';

/** The delay between the last change and saving, in milliseconds. */
const PAUSE = 30_000;

const sample = new File([], 'post.png', { type: 'image/png' });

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
  private readonly latest = inject(LatestMatchesService);
  private readonly matches = inject(PostMatchService);
  private readonly modals = inject(ModalService);
  private readonly published = inject(PublishedPeopleService);
  private readonly platform = inject(PlatformService);
  private readonly posts = inject(VimblyPostsService);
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
    return post && { ...post, socialHandles: handlesOf(post) };
  });
  protected readonly media = computed(() => this.vimblyPost()?.generatedClubMedia ?? this.clubMedia());
  /** True if the data of the post has changed since, for example a score or a sponsor. */
  private readonly isCorrected = toSignal(
    toObservable(this.vimblyPost).pipe(
      switchMap((post) => {
        if (!post) return EMPTY;
        const former = from(this.latest.formerSponsors(post, this.club())).pipe(
          filter(({ length }) => length > 0),
        );
        return merge(former, this.latest.watch(new PostUpdater(post), this.club()));
      }),
      map(() => true),
    ),
  );
  /** The reason why the image or video is outdated, or an empty text. */
  protected readonly isOld = computed(() => {
    const { status, generatedClubMedia, vimblyPostId } = this.vimblyPost() ?? {};
    if (status === 'Generating') return 'madeAnew';
    if (status === 'Draft' && generatedClubMedia) return 'changedSince';
    // Something else may have changed the post, for example if a photo on it was deleted from the library.
    const latest = this.recent()?.find((post) => post.vimblyPostId === vimblyPostId);
    return this.isCorrected() || latest?.status === 'Draft' ? 'corrected' : '';
  });
  private readonly matchId = computed(() => {
    const post = this.vimblyPost();
    return post && sectionOf(post, 'EventInfo')?.data.eventFixtureId;
  });
  protected readonly isCalledOff = toSignal(
    toObservable(this.matchId).pipe(switchMap((id) => this.matches.isCalledOff(id))),
  );
  protected readonly isVideo = computed(() => {
    const item = this.media();
    return item ? isVideoItem(item) : !!this.videoData();
  });
  protected readonly isReel = computed(() =>
    /^reel$/i.test(this.vimblyPost()?.format ?? this.formatType() ?? ''),
  );
  /** Smaller versions of a video. */
  protected readonly previews = computed(() =>
    (this.media()?.previewFileLocations ?? []).map(({ path, ext }) => ({
      source: storedAt(path),
      type: `video/${ext}`,
    })),
  );
  protected readonly poster = computed(() => {
    const item = this.media();
    return item && this.previews().length ? storedAt(`${item.thumbsDirectory}/b.png`) : '';
  });
  /** The address of the image or video. The address of a file is only valid while this page is open. */
  protected readonly source = computed(() => {
    const item = this.media();
    if (item) return storedAt(item.originalFileLocation);
    const data = this.videoData() ?? this.imageData();
    return data instanceof Blob ? URL.createObjectURL(data) : (data ?? '');
  });
  /** True once the video has played to the end. It starts by itself, and then the person can control it. */
  protected readonly hasEnded = signal(false);

  /** The texts for sharing, and the page to link to. */
  private readonly about = computed((): SharingInfo | undefined => {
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
  private readonly link = signal('');
  protected readonly sharingText = computed(() => {
    const item = this.media();
    if (item) return [item.caption, this.link()].filter(Boolean).join('\n');
    const { description = '', eventUrl = '' } = this.sharingInfo() ?? {};
    return description || eventUrl
      ? `${this.type() ?? ''}: ${description} #brivel_chat\n${eventUrl}`.trim()
      : '';
  });
  /** The title for screen readers. */
  protected readonly title = computed(() => this.about()?.title || firstCaptionLine(this.sharingText()));
  protected readonly showText = computed(() => !!this.about()?.eventUrl && !!this.sharingText());
  protected readonly doCopyToClipboard = signal(true);

  /**
   * Whether the post can be edited. This isn't possible if it was made without the builder, or if a builder is already
   * open.
   */
  protected readonly showEdit = computed(() => !!this.vimblyPost()?.sections.length && !this.isOverBuilder);
  private readonly isOverBuilder = inject(VimblyBuilderService).isBuilderOpen;
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  protected readonly isProductClub = computed(() => this.club().club === 'brivel');
  private readonly recent = toSignal(inject(PostListService).watch());

  protected readonly socialOptions = socialOptions;
  /** The network whose account is being edited, and the typed name. */
  protected readonly editDetailLabel = signal('');
  protected readonly typed = signal('');
  protected readonly editDetailOptions = computed(() => {
    const label = this.editDetailLabel();
    const typed = this.typed().trim().toLowerCase();
    const known = label ? findRecentSocial(this.recent() ?? [], label) : [];
    return known.filter((name) => name.toLowerCase().includes(typed) && name !== this.typed()).slice(0, 4);
  });

  /** On a computer, the file is downloaded. On a phone, it is shared with other apps. */
  protected readonly isDesktop = !this.platform.isNative && !inject(ResolutionService).isMobileResolution;
  /** True if the file is saved directly. A single message then reports the download and the copied text. */
  private readonly savesFiles =
    !this.platform.isNative && (this.isDesktop ? !isChrome() : !navigator.canShare?.({ files: [sample] }));
  private downloaded: 'downloaded' | 'downloadedCopied' = 'downloaded';
  /** The file is loaded in advance, because browsers only allow sharing directly after a tap. */
  private file?: Promise<File | undefined>;

  private hasChange = false;
  /** The version of the post that was last sent to the server. */
  private sent?: VimblyPost;
  private timer?: ReturnType<typeof setTimeout>;

  /** Copies the text, and shares the image or video. */
  protected readonly share = new Task(async () => {
    const opened = this.vimblyPost();
    // Check again who is on the post. Somebody may have left the club, withdrawn their consent, or been tagged since.
    if (opened) {
      const post = await this.posts.latest(opened);
      const { vimblyPostId } = post;
      const about = { vimblyPostId, isMade: true, photographed: photographedOn(post) };
      if (!(await this.published.mayShow(peopleOn(post), about))) return;
    }
    const text = this.sharingText();
    this.downloaded = 'downloaded';
    if (this.showText() && this.doCopyToClipboard()) {
      const said = this.savesFiles ? undefined : text;
      const copied = this.clipboard.write({ string: text }, said).then(() => 'downloadedCopied' as const);
      // Without permission to copy the text, only the file is shared.
      this.downloaded = await copied.catch(() => 'downloaded' as const);
    }
    if (this.isDesktop) return this.downloadPop(this.source());

    const file = await (this.file ?? this.fetchFile());
    if (!file) return this.downloadPop(this.source());

    const canShare = !this.platform.isNative && navigator.canShare?.({ files: [file] });
    if (canShare) {
      await this.sharing.shareFile(file, this.about()?.title || file.name);
    } else {
      await this.files.save(file.name, file);
      if (!this.platform.isNative) {
        await this.tellDownloaded();
      }
    }
  });

  constructor() {
    super();
    afterNextRender(() => void this.findLink());
    effect(() => {
      if (this.source() && !this.isDesktop) {
        this.file = this.fetchFile();
      }
    });
    inject(DestroyRef).onDestroy(() => {
      void this.doSave();
      if (this.source().startsWith('blob:')) {
        URL.revokeObjectURL(this.source());
      }
      void this.files.deleteTemporaryCopy(this.fileName());
    });
  }

  private async findLink(): Promise<void> {
    const [post, { caption = '' } = {}] = [this.vimblyPost(), this.media()];
    const match = post && !caption.includes('://') ? await this.matches.match(post) : undefined;
    if (match) {
      this.link.set((await this.matches.page(match, this.club().club)) ?? '');
    }
  }

  protected feedback(event: Event): Promise<void> {
    return this.vimbly.feedback(event);
  }

  /** Saves the changes first, because the builder loads the saved post. */
  protected async edit(): Promise<void> {
    await this.doSave();
    await this.close('edit');
  }

  protected toggleOnOff({ label }: ShareTarget): void {
    const handle = this.handle(label);
    const onOff = !handle.onOff;
    if (onOff && !handle.detail) {
      this.editDetail(label);
    } else {
      this.editDetailLabel.set('');
    }
    this.update({ socialHandles: { ...this.post()?.socialHandles, [label]: { ...handle, onOff } } });
  }

  protected editDetail(label: string): void {
    this.editDetailLabel.set(label);
    this.typed.set(this.handle(label).detail);
  }

  protected cancelEdit(): void {
    this.editDetailLabel.set('');
  }

  protected editDetailDone(): void {
    const label = this.editDetailLabel();
    const handle = { ...this.handle(label), detail: this.typed().trim() };
    this.update({ socialHandles: { ...this.post()?.socialHandles, [label]: handle } });
    this.editDetailLabel.set('');
  }

  protected handle(label: string) {
    return this.post()?.socialHandles[label] ?? { onOff: false, detail: '' };
  }

  protected joinGallery(joinGallery: boolean): void {
    if (joinGallery !== this.post()?.joinGallery) {
      this.update({ joinGallery });
    }
  }

  protected async explainJoinGallery(event: Event): Promise<void> {
    event.stopPropagation();
    if ((await this.modals.open(explainJoinGallery, {}, tallSheet)) === 'yes') {
      this.joinGallery(true);
    }
  }

  private update(change: Partial<VimblyPost>): void {
    this.post.update((post) => post && { ...post, ...change });
    this.hasChange = true;
    clearTimeout(this.timer);
    this.timer = setTimeout(() => void this.doSave(), PAUSE);
  }

  /** Saves the changes made here, and keeps other people's changes. */
  protected async doSave(): Promise<void> {
    clearTimeout(this.timer);
    const [post, before] = [this.post(), this.sent ?? this.vimblyPost()];
    if (!this.hasChange || !post || !before) return;

    this.hasChange = false;
    this.sent = post;
    try {
      await this.posts.saveVimblyPost(post, postToSend(before));
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      this.hasChange = true;
      this.sent = before;
      if (isWorthReporting(error)) {
        await this.toasts.presentToast(error.message);
      }
    }
  }

  private fileName(): string {
    const { originalFileName, mimeType } = this.media() ?? {};
    const extension = mimeType?.split('/')[1] ?? (this.isVideo() ? 'mp4' : 'png');
    return originalFileName || `${this.sharingInfo()?.title || 'post'}.${extension}`;
  }

  private async fetchFile(): Promise<File | undefined> {
    try {
      const answer = await fetch(this.source());
      if (!answer.ok) return undefined;
      const content = await answer.blob();
      return new File([content], this.fileName(), { type: this.media()?.mimeType ?? content.type });
    } catch {
      return undefined;
    }
  }

  private tellDownloaded(): Promise<void> {
    return this.toasts.presentToast(
      `Vimbly.builder.preview.${this.savesFiles ? this.downloaded : 'downloaded'}`,
    );
  }

  /** Downloads the file with a link, because some browsers block automatic downloads. */
  private async downloadPop(source: string): Promise<void> {
    const href = source.startsWith('blob:') ? source : toExternalUrl(source);
    if (!href || !/^(https?|blob):/.test(href)) return;

    const link = Object.assign(document.createElement('a'), { href, download: this.fileName() });
    if (!isChrome()) {
      link.click();
      return this.tellDownloaded();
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
