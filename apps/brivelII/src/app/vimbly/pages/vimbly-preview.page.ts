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

/** Milliseconds without a change until the post is saved. */
const PAUSE = 30_000;

const sample = new File([], 'post.png', { type: 'image/png' });

const isChrome = () => /chrome/i.test(navigator.userAgent);

/** What was made: a last look, where it will be shown, and the way out into the world. */
@Component({
  selector: 'app-vimbly-preview',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  templateUrl: './vimbly-preview.page.html',
  styleUrls: ['../posts-parts.css', './vimbly-preview.page.css'],
  // Who shares turns to another app, and the phone may drop this page.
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
  /** Of something that belongs to no post: its address, or the file itself. */
  readonly videoData = input<string | Blob>();
  readonly imageData = input<string | Blob>();
  readonly clubMedia = input<ClubMedia>();
  readonly sharingInfo = input<SharingInfo>();
  /** Begins the suggested text. */
  readonly type = input<string>();
  readonly formatType = input<string>();

  /** The post with what is changed here. */
  protected readonly post = linkedSignal(() => {
    const post = this.vimblyPost();
    return post && { ...post, socialHandles: handlesOf(post) };
  });
  protected readonly media = computed(() => this.vimblyPost()?.generatedClubMedia ?? this.clubMedia());
  /** A score was corrected, say, or the club parted from a sponsor. */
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
  /** Why this no longer shows what it should. */
  protected readonly isOld = computed(() => {
    const { status, generatedClubMedia, vimblyPostId } = this.vimblyPost() ?? {};
    if (status === 'Generating') return 'madeAnew';
    if (status === 'Draft' && generatedClubMedia) return 'changedSince';
    // A photo on it was deleted from the library, say.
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
  /** Lighter files of a video. */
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
  /** Where it lies; of a file an address that lasts as long as this screen. */
  protected readonly source = computed(() => {
    const item = this.media();
    if (item) return storedAt(item.originalFileLocation);
    const data = this.videoData() ?? this.imageData();
    return data instanceof Blob ? URL.createObjectURL(data) : (data ?? '');
  });
  /** A film plays once by itself, then the person takes over. */
  protected readonly hasEnded = signal(false);

  /** About what was made, with the page to which it leads. */
  private readonly about = computed((): SharingInfo | undefined => {
    const post = this.vimblyPost();
    if (!post) return this.sharingInfo();

    const { club } = this.club();
    const id = sectionOf(post, 'EventInfo')?.data.eventFixtureId;
    const title = firstCaptionLine(this.media()?.caption);
    const page = `${Environment.webHost}/club/${club}`;
    return { title, description: title, eventUrl: id ? `${page}/event/${id}` : page };
  });
  /** Of the match, once it is online. What was made of a template alone has it in its caption. */
  private readonly link = signal('');
  protected readonly sharingText = computed(() => {
    const item = this.media();
    if (item) return [item.caption, this.link()].filter(Boolean).join('\n');
    const { description = '', eventUrl = '' } = this.sharingInfo() ?? {};
    return description || eventUrl
      ? `${this.type() ?? ''}: ${description} #brivel_chat\n${eventUrl}`.trim()
      : '';
  });
  /** For who can't see it. */
  protected readonly title = computed(() => this.about()?.title || firstCaptionLine(this.sharingText()));
  protected readonly showText = computed(() => !!this.about()?.eventUrl && !!this.sharingText());
  protected readonly doCopyToClipboard = signal(true);

  /** What was made without the builder can't be changed there, and one builder is enough. */
  protected readonly showEdit = computed(() => !!this.vimblyPost()?.sections.length && !this.isOverBuilder);
  private readonly isOverBuilder = inject(VimblyBuilderService).isBuilderOpen;
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  protected readonly isProductClub = computed(() => this.club().club === 'brivel');
  private readonly recent = toSignal(inject(PostListService).watch());

  protected readonly socialOptions = socialOptions;
  /** The place whose account is being named, and what is typed there. */
  protected readonly editDetailLabel = signal('');
  protected readonly typed = signal('');
  protected readonly editDetailOptions = computed(() => {
    const label = this.editDetailLabel();
    const typed = this.typed().trim().toLowerCase();
    const known = label ? findRecentSocial(this.recent() ?? [], label) : [];
    return known.filter((name) => name.toLowerCase().includes(typed) && name !== this.typed()).slice(0, 4);
  });

  /** On a desktop it is downloaded; a phone hands it to other apps. */
  protected readonly isDesktop = !this.platform.isNative && !inject(ResolutionService).isMobileResolution;
  /** Then one message says that, and that the text was copied. */
  private readonly savesFiles =
    !this.platform.isNative && (this.isDesktop ? !isChrome() : !navigator.canShare?.({ files: [sample] }));
  private downloaded: 'downloaded' | 'downloadedCopied' = 'downloaded';
  /** Fetched ahead: a browser only shares right after a tap. */
  private file?: Promise<File | undefined>;

  private hasChange = false;
  /** The post as it was sent last. */
  private sent?: VimblyPost;
  private timer?: ReturnType<typeof setTimeout>;

  /** Copies the text, and hands on the picture or film. */
  protected readonly share = new Task(async () => {
    const opened = this.vimblyPost();
    // Somebody may have left the club, changed their mind, or been named on a photo since it was made.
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
      // Who doesn't allow it shares without.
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
      void this.files.forget(this.fileName());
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

  /** The builder begins with what is saved. */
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

  /** What somebody else changed of the post meanwhile stays. */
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
      await this.toasts.presentToast(error.message);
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

  /** What stops downloads that begin by themselves lets a tap on a link pass. */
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
