import {
  afterNextRender,
  Component,
  computed,
  DestroyRef,
  type ElementRef,
  inject,
  type OnDestroy,
  signal,
  viewChild,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { CameraPreviewService, type CameraState } from '@app/platform/data/camera-preview.service';
import { FilesService } from '@app/platform/data/files.service';
import { NetworkService } from '@app/platform/data/network.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { ClubMediaUpload } from '@app/shared/data/media/club-media-upload';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { bottomSheet, ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import type { ClubMedia, ResourceTag } from '@common/wire/media';
import { TranslatePipe } from '@ngx-translate/core';
import { ResourceTagComponent } from '../components/resource-tag.component';
import { CameraOverlayService } from '../data/camera-overlay.service';
import { tallSheet } from '../data/looks';
import { messageOf } from '../data/media-item';
import { Motion } from '../data/motion';
import { contactOf } from '../data/player-search';
import { getTagArray, pickedMember } from '../data/resource-tags';
import { addPlayers, walkOnInstructions } from '../vimbly.screens';

/** The length of a video in seconds, and the text that is shown for each remaining second. */
const LENGTH = 10;
const prompts = [
  'Awesome!',
  'Nailed it!',
  'Hold it...',
  'Hold it...',
  'Hold it...',
  'Strike a pose!',
  'Strike a pose!',
  'Strike a pose!',
  '',
  'ACTION!',
  'ACTION!',
];
/** The time in milliseconds after which the page can be left, even if the camera hasn't started. */
const STARTS_BY = 6000;
/** With more motion than this, the video would be blurred. */
const SHAKY = 12;
/** The width in pixels of the picture for removing the background. */
const SAMPLE_WIDTH = 320;

/** Films a player walking on, tags them, and returns the video. */
@Component({
  selector: 'app-vimbly-camera-overlay',
  imports: [ionic, ResourceTagComponent, TranslatePipe],
  templateUrl: './walk-on-recorder.page.html',
  styleUrl: './walk-on-recorder.page.css',
})
export class WalkOnRecorderComponent extends FormScreen<{ clubMedia: ClubMedia }> implements OnDestroy {
  private readonly account = inject(UserAccountService);
  private readonly camera = inject(CameraPreviewService);
  private readonly destroyRef = inject(DestroyRef);
  private readonly files = inject(FilesService);
  private readonly matting = inject(CameraOverlayService);
  private readonly clubMedia = inject(ClubMediaService);
  private readonly modals = inject(ModalService);

  private readonly live = viewChild.required<ElementRef<HTMLVideoElement>>('live');
  private readonly clip = viewChild<ElementRef<HTMLVideoElement>>('clip');
  private readonly person = viewChild<ElementRef<HTMLCanvasElement>>('person');

  protected readonly loaded = signal(false);
  protected readonly camState = signal<CameraState>('on');
  protected readonly noCamera = computed(() => this.camState() !== 'on');
  /** True if the camera worked, but the recording failed. */
  protected readonly noFilm = signal(false);
  protected readonly notReady = signal(true);
  protected readonly torchOn = signal(false);
  protected readonly videoRecording = signal(false);
  protected readonly timeRemaining = signal(LENGTH);
  protected readonly timerPercent = signal(0);
  protected readonly prompt = computed(() => prompts[this.timeRemaining()]);
  protected readonly previewSrc = signal('');
  protected readonly progress = signal(0);
  private readonly upload = signal<ClubMediaUpload | undefined>(undefined);
  private readonly notSent = signal('');
  /** The reason why the upload failed. It can be repeated. */
  protected readonly broken = computed(() => {
    const upload = this.upload();
    return this.notSent() || (upload?.status === 'FAILED' ? upload.error() || 'upload.refused' : '');
  });
  /** The library's item. It exists as soon as the upload has started. */
  protected readonly currentClubMedia = signal<ClubMedia | undefined>(undefined);
  protected readonly isThere = computed(() => !!this.currentClubMedia()?.mediaDirectory);
  protected readonly currentResourceTag = signal<ResourceTag | undefined>(undefined);
  /** True while the preview shows the person without the background. */
  protected readonly sampleRunning = signal(false);
  protected readonly noCutOut = signal(false);

  protected readonly motion = new Motion();
  protected readonly shaky = SHAKY;

  /** True if the video exists only on this page and would be lost. */
  protected readonly isUnsaved = computed(() => !!this.notSent() && !this.upload());
  protected readonly connected = toSignal(inject(NetworkService).connected, { requireSync: true });

  private film?: File;
  private isKept = false;
  private timer?: ReturnType<typeof setInterval>;
  /** The number of the current recording. Results that belong to an earlier one are ignored. */
  private take = 0;

  protected readonly tagging = new Task(async () => {
    const currentUser = this.account.getCurrentUser();
    const inputs = { single: true, currentUser, selected: [], showTeams: true };
    const { selected } = (await this.modals.open(addPlayers, inputs, tallSheet)) ?? {};
    const clubMediaId = this.currentClubMedia()?.clubMediaId;
    if (!selected || Array.isArray(selected) || !clubMediaId) return;

    const tags = getTagArray([{ ...pickedMember(contactOf(selected)), clubMediaId, fromVimbly: true }]);
    this.currentResourceTag.set((await this.clubMedia.addMediaTags(tags))[0]);
  });
  protected readonly untagging = new Task(async () => {
    const { resourceTagId } = this.currentResourceTag() ?? {};
    if (resourceTagId) {
      await this.clubMedia.removeResourceTags([resourceTagId]);
    }
    this.currentResourceTag.set(undefined);
  });

  /** Deletes the video from the library and starts again. */
  protected readonly discarding = new Task(async () => {
    const clubMediaId = this.currentClubMedia()?.clubMediaId;
    if (clubMediaId && this.isThere()) {
      await this.clubMedia.rmClubMedia(clubMediaId);
    } else if (this.film) {
      await this.clubMedia.cancelUploadOf(this.film);
    }
    await this.anew();
  });

  constructor() {
    super();
    afterNextRender(() => void this.open());
    this.clubMedia
      .getMediaUpdater()
      .pipe(takeUntilDestroyed())
      .subscribe((update) => {
        if (update && update.clubMediaId === this.currentClubMedia()?.clubMediaId) {
          this.currentClubMedia.set(update);
        }
      });
  }

  ngOnDestroy(): void {
    this.take++;
    clearInterval(this.timer);
    this.sampleRunning.set(false);
    this.camera.stop();
    this.motion.stop();
    this.forgetClip();
    void this.matting.clearWorker();
  }

  protected ionViewDidEnter(): void {
    // This page shows the progress itself, so the indicator in the corner is hidden.
    document.documentElement.classList.add('pendingOpen');
  }

  protected ionViewWillLeave(): void {
    document.documentElement.classList.remove('pendingOpen');
  }

  protected async toggleTorch(): Promise<void> {
    this.torchOn.update((on) => !on);
    await this.light();
  }

  private async light(): Promise<void> {
    await this.camera.setFlashMode(this.torchOn() ? 'torch' : 'off');
  }

  protected record(): void {
    if (this.videoRecording() || this.notReady()) return;

    const isFilming = this.camera.startRecordVideo();
    this.noFilm.set(!isFilming);
    if (!isFilming) return;

    this.videoRecording.set(true);
    const started = Date.now();
    this.timer = setInterval(() => {
      const seconds = (Date.now() - started) / 1000;
      this.timerPercent.set(Math.min(100, (seconds / LENGTH) * 100));
      this.timeRemaining.set(Math.max(0, Math.ceil(LENGTH - seconds)));
      if (seconds >= LENGTH) {
        void this.stop();
      }
    }, 100);
  }

  protected async stop(): Promise<void> {
    clearInterval(this.timer);
    const { take } = this;
    const file = await this.camera.stopRecordVideo();
    if (take !== this.take) return;

    this.videoRecording.set(false);
    this.noFilm.set(!file?.size);
    if (!file?.size) return this.ready();

    this.previewSrc.set(URL.createObjectURL(file));
    this.film = file;
    this.isKept = false;
    await this.uploadOriginalVideo(file);
  }

  protected async tryAgain(): Promise<void> {
    const { film, take } = this;
    const upload = this.upload();
    if (!upload) return film && this.uploadOriginalVideo(film);
    this.notSent.set('');
    try {
      await this.clubMedia.reTryUpload(upload);
      const { clubMediaId } = upload;
      if (take !== this.take || clubMediaId === this.currentClubMedia()?.clubMediaId) return;
      // The repeated upload has created a new item, so the tag has to be saved again.
      this.currentClubMedia.set(upload.getClubMedia());
      const tag = this.currentResourceTag();
      if (tag) {
        this.currentResourceTag.set((await this.clubMedia.copyMediaTags([tag], clubMediaId))[0]);
      }
    } catch (error) {
      if (take === this.take) {
        this.notSent.set(messageOf(error));
      }
    }
  }

  /** Films another video. The previous one stays in the library. */
  protected async another(): Promise<void> {
    if (await this.mayDiscard()) {
      await this.anew();
    }
  }

  private async anew(): Promise<void> {
    this.take++;
    clearInterval(this.timer);
    void this.camera.stopRecordVideo();
    this.videoRecording.set(false);
    this.sampleRunning.set(false);
    this.forgetClip();
    this.noFilm.set(false);
    this.ready();
    this.progress.set(0);
    this.notSent.set('');
    this.currentClubMedia.set(undefined);
    this.currentResourceTag.set(undefined);
    await this.startCamera();
  }

  protected async toggleSample(): Promise<void> {
    if (this.sampleRunning()) return this.sampleRunning.set(false);
    if (!(await this.matting.isAvailable())) return this.noCutOut.set(true);

    this.sampleRunning.set(true);
    await this.matting.clearWorker();
    await this.matting.newWorker();
    const canvas = document.createElement('canvas');
    while (this.sampleRunning()) {
      const video = this.clip()?.nativeElement ?? this.live().nativeElement;
      const height = Math.round((SAMPLE_WIDTH * video.videoHeight) / (video.videoWidth || 1));
      const source = this.matting.capture(video, canvas, SAMPLE_WIDTH, height || 1);
      const person = this.person()?.nativeElement;
      const isDrawn =
        source && person && (await this.matting.vitMattWorkerVideo(source, person, video.currentTime));
      if (source && person && !isDrawn) {
        this.sampleRunning.set(false);
        this.noCutOut.set(true);
      }
      await new Promise(requestAnimationFrame);
    }
  }

  protected continue(): void {
    const clubMedia = this.currentClubMedia();
    const tag = this.currentResourceTag();
    if (clubMedia && this.isThere()) {
      void this.close({ clubMedia: { ...clubMedia, resourceTags: tag ? [tag] : [] } });
    }
  }

  protected async leave(): Promise<void> {
    await this.goBackOrClose();
  }

  protected readonly hasChanges = () =>
    this.videoRecording() ||
    (this.isUnsaved() ? !this.isKept : !!this.currentClubMedia() && !this.currentResourceTag());

  protected override async confirmDiscard(): Promise<boolean> {
    if (this.videoRecording()) return false;
    if (this.isUnsaved()) return this.mayDiscard();
    return this.alerts.confirm('Are you sure?', 'walkOn.untagged', 'walkOn.leave');
  }

  private async mayDiscard(): Promise<boolean> {
    if (!this.isUnsaved() || this.isKept) return true;
    return this.alerts.confirm('walkOn.unsaved', 'walkOn.unsavedMore', 'walkOn.lose');
  }

  /** Saves the video on the device. */
  protected async keep(): Promise<void> {
    if (!this.film) return;
    await this.files.save(this.film.name, this.film);
    this.isKept = true;
  }

  protected async startCamera(): Promise<void> {
    const state = await this.camera.start(this.live().nativeElement, () => this.lost());
    this.camState.set(state);
    this.loaded.set(true);
    if (state !== 'on') return;
    if (this.notReady()) {
      await this.explain();
    }
    // The light is off whenever the camera starts.
    else {
      await this.light();
    }
  }

  private async open(): Promise<void> {
    void this.matting.serviceStart();
    const late = setTimeout(() => this.loaded.set(true), STARTS_BY);
    this.destroyRef.onDestroy(() => clearTimeout(late));
    await this.startCamera();
  }

  private async explain(): Promise<void> {
    await this.modals.open(walkOnInstructions, {}, bottomSheet);
    this.notReady.set(false);
    void this.motion.start();
    await this.toggleTorch();
  }

  /** Another app has taken over the camera, for example for a call. The recording up to this point is kept. */
  private lost(): void {
    if (this.previewSrc()) return;
    this.camState.set('busy');
    if (this.videoRecording()) {
      void this.stop();
    }
  }

  private ready(): void {
    this.timeRemaining.set(LENGTH);
    this.timerPercent.set(0);
  }

  private async uploadOriginalVideo(file: File): Promise<void> {
    const { take } = this;
    this.notSent.set('');
    const width = this.live().nativeElement.videoWidth;
    try {
      const upload = await this.clubMedia.uploadImageFile(file, width, undefined, undefined, 'WALKON');
      if (take !== this.take) return;
      if (!upload) return this.notSent.set('upload.refused');
      this.upload.set(upload);
      this.currentClubMedia.set(upload.getClubMedia());
      upload
        .getUploadProgress()
        .pipe(takeUntilDestroyed(this.destroyRef))
        .subscribe((fraction) => this.upload() === upload && this.progress.set(Math.floor(fraction * 100)));
    } catch (error) {
      if (take === this.take) {
        this.notSent.set(messageOf(error));
      }
    }
  }

  private forgetClip(): void {
    if (this.previewSrc()) {
      URL.revokeObjectURL(this.previewSrc());
    }
    this.previewSrc.set('');
    this.film = undefined;
    this.upload.set(undefined);
  }
}
