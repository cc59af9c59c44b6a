/*
 * Records a ten-second video with the camera, uploads it and lets the user tag one member before
 * the result goes back to the caller. The camera opens after the first render, and recording is
 * possible once the tips have been closed. A finished recording becomes a preview and an upload at
 * the same time, and later updates of the library item show when it is complete. Signals hold the
 * state for the template. Slow steps remember the recording number and drop their result if the
 * user has started again or left in the meantime.
 */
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
import { bottomSheet, ModalService, tallSheet } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import type { ClubMedia, ResourceTag } from '@common/wire/media';
import { TranslatePipe } from '@ngx-translate/core';
import { ResourceTagComponent } from '../components/resource-tag.component';
import { CameraOverlayService } from '../data/camera-overlay.service';
import { uploadErrorMessage } from '../data/media-item';
import { Motion } from '../data/motion';
import { contactOf } from '../data/player-search';
import { getTagArray, memberTag } from '../data/resource-tags';
import { addPlayers, walkOnInstructions } from '../vimbly.screens';
import { hideUploadIndicator, showUploadIndicator } from './upload-indicator';

/** The length of a video. */
const VIDEO_SECONDS = 10;

/** The texts for the player, by the number of remaining seconds. */
const promptsBySecond = [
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

/** After this time, the user can leave the page, even if the camera hasn't started. */
const CAMERA_TIMEOUT_MS = 6000;

/** With more motion than this, the video would be blurred. */
const MAX_STEADY_MOTION = 12;
const TIMER_INTERVAL_MS = 100;

/** The width of the small picture from which the background is removed. */
const SAMPLE_WIDTH = 320;

/** Films a player who walks into the picture, and returns the video. The user also tags the player. */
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
  private readonly backgroundRemover = inject(CameraOverlayService);
  private readonly clubMedia = inject(ClubMediaService);
  private readonly modals = inject(ModalService);

  /**
   * Required, so reading it before the first render throws an error. The other two are optional
   * and are checked before use.
   */
  private readonly liveVideo = viewChild.required<ElementRef<HTMLVideoElement>>('live');
  private readonly recordedVideo = viewChild<ElementRef<HTMLVideoElement>>('clip');
  private readonly personCanvas = viewChild<ElementRef<HTMLCanvasElement>>('person');

  /**
   * Becomes true when the camera has answered, whether it works or not, or after CAMERA_TIMEOUT_MS
   * if that comes first.
   */
  protected readonly loaded = signal(false);
  protected readonly camState = signal<CameraState>('on');
  protected readonly noCamera = computed(() => this.camState() !== 'on');
  /** True if the camera worked, but the recording failed. */
  protected readonly hasRecordingFailed = signal(false);
  /**
   * True until the tips have been closed. A restart leaves it false, so the tips don't come back
   * for the next video.
   */
  protected readonly notReady = signal(true);
  protected readonly torchOn = signal(false);
  protected readonly videoRecording = signal(false);
  protected readonly timeRemaining = signal(VIDEO_SECONDS);
  protected readonly timerPercent = signal(0);
  /**
   * The remaining seconds are the index, so the list needs one entry more than VIDEO_SECONDS, for
   * 10 down to 0. With 7 seconds left the text is 'Strike a pose!', and at 0 it is 'Awesome!'.
   */
  protected readonly prompt = computed(() => promptsBySecond[this.timeRemaining()]);
  protected readonly previewSrc = signal('');
  protected readonly progress = signal(0);
  private readonly currentUpload = signal<ClubMediaUpload | undefined>(undefined);
  private readonly uploadStartError = signal('');
  /** The reason why the upload failed, or an empty text. The user can try again. */
  protected readonly uploadError = computed(() => {
    // An upload can fail in two ways: it never starts, or it starts and fails later. The first
    // kind takes precedence, and a failed upload without a text of its own gets 'upload.refused'.
    const upload = this.currentUpload();
    const errorOfUpload = upload?.status === 'FAILED' ? upload.error() || 'upload.refused' : '';
    return this.uploadStartError() || errorOfUpload;
  });
  /** The video as an item of the media library. It exists as soon as the upload has started. */
  protected readonly currentClubMedia = signal<ClubMedia | undefined>(undefined);
  /**
   * The item exists before its file has arrived, so its presence alone isn't enough. The directory
   * is filled in by an update from the media service.
   */
  protected readonly isUploaded = computed(() => !!this.currentClubMedia()?.mediaDirectory);
  protected readonly currentResourceTag = signal<ResourceTag | undefined>(undefined);
  /** True while the preview shows the player without the background. */
  protected readonly sampleRunning = signal(false);
  protected readonly isCutOutUnavailable = signal(false);

  protected readonly motion = new Motion();
  /**
   * A template can't read constants of the module, so the class has to offer the value.
   */
  protected readonly maxSteadyMotion = MAX_STEADY_MOTION;

  /** True if the video exists only on this page and would be lost. */
  protected readonly isUnsaved = computed(() => !!this.uploadStartError() && !this.currentUpload());
  protected readonly connected = toSignal(inject(NetworkService).connected, { requireSync: true });

  /**
   * Kept after the recording so that a failed upload can be repeated or cancelled, and the video
   * saved on the device.
   */
  private recordedFile?: File;
  /**
   * Applies to the current recordedFile, so each new recording sets it back to false.
   */
  private isSavedOnDevice = false;
  private recordingTimer?: ReturnType<typeof setInterval>;
  /** The number of the current recording. Results that belong to an earlier one are ignored. */
  private recordingNumber = 0;

  /** Lets the user choose the member whom the video shows. */
  protected readonly tagPerson = new Task(async () => {
    const currentUser = this.account.getCurrentUser();
    const inputs = { single: true, currentUser, selected: [], showTeams: true };
    const result = await this.modals.open(addPlayers, inputs, tallSheet);
    const person = result?.selected;
    // Read after the user has chosen, because the item can change while the list is open. Without
    // a choice or an item, the existing tag stays as it is.
    const clubMediaId = this.currentClubMedia()?.clubMediaId;
    if (!person || Array.isArray(person) || !clubMediaId) return;

    const tag = { ...memberTag(contactOf(person)), clubMediaId, fromVimbly: true };
    const [savedTag] = await this.clubMedia.addMediaTags(getTagArray([tag]));
    this.currentResourceTag.set(savedTag);
  });
  protected readonly removeTag = new Task(async () => {
    const { resourceTagId } = this.currentResourceTag() ?? {};
    if (resourceTagId) {
      // A tag without an ID has nothing to remove in the library, so it is only cleared on the
      // page.
      await this.clubMedia.removeResourceTags([resourceTagId]);
    }
    this.currentResourceTag.set(undefined);
  });

  /** Deletes the video from the library and starts again. */
  protected readonly discardVideo = new Task(async () => {
    // A complete video is removed from the library, while an unfinished upload is cancelled by its
    // file. If either call rejects, the restart isn't reached and the video stays on the page.
    const clubMediaId = this.currentClubMedia()?.clubMediaId;
    if (clubMediaId && this.isUploaded()) {
      await this.clubMedia.rmClubMedia(clubMediaId);
    } else if (this.recordedFile) {
      await this.clubMedia.cancelUploadOf(this.recordedFile);
    }
    await this.restartCamera();
  });

  constructor() {
    super();
    // The live video element must exist before the camera can be attached to it.
    afterNextRender(() => void this.openCamera());
    this.clubMedia
      .getMediaUpdater()
      .pipe(takeUntilDestroyed())
      .subscribe((update) => {
        // The updater also reports on other items, so anything that doesn't match the current
        // video is ignored.
        if (update && update.clubMediaId === this.currentClubMedia()?.clubMediaId) {
          this.currentClubMedia.set(update);
        }
      });
  }

  ngOnDestroy(): void {
    // Makes pending steps treat their results as outdated, so a recording or upload that ends
    // later no longer changes the page.
    this.recordingNumber++;
    clearInterval(this.recordingTimer);
    // Ends the drawing loop in toggleSample, which would otherwise go on after the page is gone.
    this.sampleRunning.set(false);
    this.camera.stop();
    this.motion.stop();
    this.releaseRecording();
    void this.backgroundRemover.clearWorker();
  }

  protected ionViewDidEnter(): void {
    hideUploadIndicator();
  }

  protected ionViewWillLeave(): void {
    showUploadIndicator();
  }

  protected async toggleTorch(): Promise<void> {
    this.torchOn.update((isOn) => !isOn);
    await this.applyTorch();
  }

  private async applyTorch(): Promise<void> {
    await this.camera.setFlashMode(this.torchOn() ? 'torch' : 'off');
  }

  protected startRecording(): void {
    // Ignores a second tap during a recording, and any tap before the tips are closed.
    if (this.videoRecording() || this.notReady()) return;

    const hasStarted = this.camera.startRecordVideo();
    this.hasRecordingFailed.set(!hasStarted);
    if (!hasStarted) return;

    this.videoRecording.set(true);
    // The time is calculated from the clock and not by counting ticks, because intervals can be
    // late.
    const startedAt = Date.now();
    this.recordingTimer = setInterval(() => this.updateTimer(startedAt), TIMER_INTERVAL_MS);
  }

  /** Shows the remaining time, and stops the recording at its end. */
  private updateTimer(startedAt: number): void {
    // After 3.4 seconds the bar is at 34 percent and the remaining time is 6.6, rounded up to 7.
    // The limits keep a late tick from going above 100 percent or below 0 seconds.
    const elapsedSeconds = (Date.now() - startedAt) / 1000;
    this.timerPercent.set(Math.min(100, (elapsedSeconds / VIDEO_SECONDS) * 100));
    this.timeRemaining.set(Math.max(0, Math.ceil(VIDEO_SECONDS - elapsedSeconds)));
    if (elapsedSeconds >= VIDEO_SECONDS) {
      void this.stop();
    }
  }

  /** Stops the recording and uploads it. */
  protected async stop(): Promise<void> {
    // Must come before the first await, or further ticks after the tenth second would call this
    // method again.
    clearInterval(this.recordingTimer);
    // Copied before waiting, because restartCamera and ngOnDestroy raise the number in the
    // meantime.
    const { recordingNumber } = this;
    const file = await this.camera.stopRecordVideo();
    const hasStartedAgain = recordingNumber !== this.recordingNumber;
    if (hasStartedAgain) return;

    this.videoRecording.set(false);
    // No file and a file of zero bytes both count as a failed recording. The timer goes back to
    // the start, and nothing is uploaded.
    const isEmpty = !file?.size;
    this.hasRecordingFailed.set(isEmpty);
    if (isEmpty) {
      this.resetTimer();
      return;
    }

    // This URL keeps the file in memory until releaseRecording revokes it. It also tells
    // handleLostCamera that the camera is no longer needed.
    this.previewSrc.set(URL.createObjectURL(file));
    this.recordedFile = file;
    this.isSavedOnDevice = false;
    await this.uploadOriginalVideo(file);
  }

  protected async retryUpload(): Promise<void> {
    const upload = this.currentUpload();
    // If an upload exists, it is continued. If it never started, the kept file is sent from the
    // beginning.
    if (upload) {
      await this.continueUpload(upload);
    } else if (this.recordedFile) {
      await this.uploadOriginalVideo(this.recordedFile);
    }
  }

  private async continueUpload(upload: ClubMediaUpload): Promise<void> {
    const { recordingNumber } = this;
    this.uploadStartError.set('');
    try {
      await this.clubMedia.reTryUpload(upload);
      const isOutdated = recordingNumber !== this.recordingNumber;
      // Read after the retry, because the upload may have a new ID by then. If the ID is
      // unchanged, the item and its tag are still valid and nothing has to be copied.
      const { clubMediaId } = upload;
      if (isOutdated || clubMediaId === this.currentClubMedia()?.clubMediaId) return;

      // The repeated upload has created a new item, so the tag has to be saved again.
      this.currentClubMedia.set(upload.getClubMedia());
      const tag = this.currentResourceTag();
      if (tag) {
        const [copiedTag] = await this.clubMedia.copyMediaTags([tag], clubMediaId);
        this.currentResourceTag.set(copiedTag);
      }
    } catch (error) {
      if (recordingNumber === this.recordingNumber) {
        this.uploadStartError.set(uploadErrorMessage(error));
      }
    }
  }

  /** Films another video. The previous one stays in the library. */
  protected async recordAnother(): Promise<void> {
    const mayContinue = await this.confirmLosingVideo();
    if (mayContinue) {
      await this.restartCamera();
    }
  }

  private async restartCamera(): Promise<void> {
    // Comes first, so that a stop or upload still in progress sees a new number and gives up. Its
    // file would otherwise appear as the preview of the new recording.
    this.recordingNumber++;
    clearInterval(this.recordingTimer);
    void this.camera.stopRecordVideo();
    this.videoRecording.set(false);
    this.sampleRunning.set(false);
    // Also clears the preview address. While that is set, handleLostCamera would ignore the loss
    // of the restarted camera.
    this.releaseRecording();
    this.hasRecordingFailed.set(false);
    this.resetTimer();
    this.progress.set(0);
    this.uploadStartError.set('');
    this.currentClubMedia.set(undefined);
    this.currentResourceTag.set(undefined);
    await this.startCamera();
  }

  /** Shows the player without the background, or switches back to the normal picture. */
  protected async toggleSample(): Promise<void> {
    if (this.sampleRunning()) {
      this.sampleRunning.set(false);
      return;
    }
    const isAvailable = await this.backgroundRemover.isAvailable();
    if (!isAvailable) {
      this.isCutOutUnavailable.set(true);
      return;
    }

    this.sampleRunning.set(true);
    await this.backgroundRemover.clearWorker();
    await this.backgroundRemover.newWorker();
    const frameCanvas = document.createElement('canvas');
    // Runs until the signal turns false, through another tap, a failed drawing, a restart or the
    // end of the page. Each picture is finished before the next is captured, so they don't pile
    // up.
    while (this.sampleRunning()) {
      await this.drawPersonWithoutBackground(frameCanvas);
      await new Promise(requestAnimationFrame);
    }
  }

  private async drawPersonWithoutBackground(frameCanvas: HTMLCanvasElement): Promise<void> {
    // Uses the recorded video if it is on the page, otherwise the live picture.
    const video = this.recordedVideo()?.nativeElement ?? this.liveVideo().nativeElement;
    // Keeps the proportions: 1280 by 720 becomes 320 by 180. Before the video knows its size, both
    // values are 0, and the fallbacks prevent a division by zero and give a height of 1.
    const height = Math.round((SAMPLE_WIDTH * video.videoHeight) / (video.videoWidth || 1)) || 1;
    const frame = this.backgroundRemover.capture(video, frameCanvas, SAMPLE_WIDTH, height);
    const personCanvas = this.personCanvas()?.nativeElement;
    // A missing frame or canvas skips this round only, and the loop tries again. A failed drawing
    // below ends the loop.
    if (!frame || !personCanvas) return;

    const isDrawn = await this.backgroundRemover.vitMattWorkerVideo(frame, personCanvas, video.currentTime);
    if (!isDrawn) {
      this.sampleRunning.set(false);
      this.isCutOutUnavailable.set(true);
    }
  }

  protected continue(): void {
    const clubMedia = this.currentClubMedia();
    const tag = this.currentResourceTag();
    if (clubMedia && this.isUploaded()) {
      const resourceTags = tag ? [tag] : [];
      // The tag is kept apart from the item on this page, so it is added to the copy that the
      // caller receives.
      void this.close({ clubMedia: { ...clubMedia, resourceTags } });
    }
  }

  protected async leave(): Promise<void> {
    await this.goBackOrClose();
  }

  /**
   * True if the page has to ask before it closes, because the recording would be lost, or because nobody is tagged on
   * the video.
   */
  protected readonly hasChanges = () => {
    // The order matters: a running recording comes first, then a video that couldn't be uploaded,
    // and a missing tag last. Before anything is recorded, all three are false and the page can
    // close without a question.
    if (this.videoRecording()) return true;
    if (this.isUnsaved()) return !this.isSavedOnDevice;
    return !!this.currentClubMedia() && !this.currentResourceTag();
  };

  protected override async confirmDiscard(): Promise<boolean> {
    // During a recording the answer is no, without asking. An unsaved video and a missing tag each
    // have their own question.
    if (this.videoRecording()) return false;
    if (this.isUnsaved()) return this.confirmLosingVideo();
    return this.alerts.confirm('Are you sure?', 'walkOn.untagged', 'walkOn.leave');
  }

  private async confirmLosingVideo(): Promise<boolean> {
    // Nothing is lost if an upload has started or the file is on the device, so no question is
    // needed.
    if (!this.isUnsaved() || this.isSavedOnDevice) return true;
    return this.alerts.confirm('walkOn.unsaved', 'walkOn.unsavedMore', 'walkOn.lose');
  }

  protected async saveOnDevice(): Promise<void> {
    if (!this.recordedFile) return;
    await this.files.save(this.recordedFile.name, this.recordedFile);
    // Set after the file has been written, so a save that fails still leaves the warning in place.
    this.isSavedOnDevice = true;
  }

  protected async startCamera(): Promise<void> {
    const state = await this.camera.start(this.liveVideo().nativeElement, () => this.handleLostCamera());
    this.camState.set(state);
    this.loaded.set(true);
    if (state !== 'on') return;

    // If the camera fails at first, the tips wait until a later start succeeds.
    if (this.notReady()) {
      await this.showInstructions();
    } else {
      // The camera always starts without its light, so switch the light on again if the user has chosen it.
      await this.applyTorch();
    }
  }

  private async openCamera(): Promise<void> {
    void this.backgroundRemover.serviceStart();
    const loadingTimeout = setTimeout(() => this.loaded.set(true), CAMERA_TIMEOUT_MS);
    // Prevents the timer from running on after the page has been closed.
    this.destroyRef.onDestroy(() => clearTimeout(loadingTimeout));
    await this.startCamera();
  }

  private async showInstructions(): Promise<void> {
    await this.modals.open(walkOnInstructions, { motion: this.motion }, bottomSheet);
    // Allows startRecording to work, now that the tips are closed.
    this.notReady.set(false);
    // People can also close the tips without the button that starts this.
    void this.motion.start();
    await this.toggleTorch();
  }

  /** Another app has taken over the camera, for example for a call. The recording up to this point is kept. */
  private handleLostCamera(): void {
    // With a finished video in the preview, losing the camera does no harm, so the state stays
    // unchanged.
    if (this.previewSrc()) return;
    this.camState.set('busy');
    if (this.videoRecording()) {
      void this.stop();
    }
  }

  private resetTimer(): void {
    this.timeRemaining.set(VIDEO_SECONDS);
    this.timerPercent.set(0);
  }

  private async uploadOriginalVideo(file: File): Promise<void> {
    const { recordingNumber } = this;
    this.uploadStartError.set('');
    // The width comes from the live picture, and is read before the upload begins.
    const width = this.liveVideo().nativeElement.videoWidth;
    try {
      const upload = await this.clubMedia.uploadImageFile(file, width, undefined, undefined, 'WALKON');
      const hasStartedAgain = recordingNumber !== this.recordingNumber;
      if (hasStartedAgain) return;

      if (upload) {
        this.showUpload(upload);
      } else {
        // The service can answer without an upload and without an error. The page then shows a
        // refusal, and the user can try again with the same file.
        this.uploadStartError.set('upload.refused');
      }
    } catch (error) {
      if (recordingNumber === this.recordingNumber) {
        this.uploadStartError.set(uploadErrorMessage(error));
      }
    }
  }

  private showUpload(upload: ClubMediaUpload): void {
    this.currentUpload.set(upload);
    this.currentClubMedia.set(upload.getClubMedia());
    upload
      .getUploadProgress()
      .pipe(takeUntilDestroyed(this.destroyRef))
      .subscribe((fraction) => {
        // An earlier upload can still report progress after a restart and must not move the bar of
        // the new one. Rounding down turns 0.999 into 99, so 100 appears only when the fraction
        // reaches 1.
        if (this.currentUpload() === upload) {
          this.progress.set(Math.floor(fraction * 100));
        }
      });
  }

  private releaseRecording(): void {
    if (this.previewSrc()) {
      // The browser keeps the file in memory as long as its URL is valid, so it has to be revoked
      // before the address is cleared.
      URL.revokeObjectURL(this.previewSrc());
    }
    this.previewSrc.set('');
    this.recordedFile = undefined;
    this.currentUpload.set(undefined);
  }
}
