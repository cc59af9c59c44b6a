import {
  Component,
  computed,
  type ElementRef,
  inject,
  input,
  linkedSignal,
  type OnDestroy,
  signal,
  viewChild,
} from '@angular/core';
import { CameraPreviewService } from '@app/platform/data/camera-preview.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import type { BrandColour } from '@app/shared/data/colour-scan.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { wait } from '@common/wait';
import type { Branding } from '@common/wire/club';
import { TranslatePipe } from '@ngx-translate/core';
import { readColour, readingPosition } from '../data/sample-colour';

const NO_READING = ' ';
const CAMERA_START_MS = 1000;

const targets: { key: BrandColour; label: string }[] = [
  { key: 'bgColor', label: 'branding.primary' },
  { key: 'textColor', label: 'branding.contrast' },
  { key: 'highlight', label: 'branding.secondary' },
  { key: 'highlightContrast', label: 'branding.contrast' },
];

/** Reads the colour below a mark in the camera's picture, many times per second. */
@Component({
  selector: 'app-colour-scan-overlay',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  templateUrl: './colour-scan.page.html',
  styleUrl: './colour-scan.page.css',
})
export class ColourScanComponent extends ModalScreen<Branding> implements OnDestroy {
  private readonly camera = inject(CameraPreviewService);

  readonly branding = input.required<Branding>();
  readonly whichColour = input.required<BrandColour>();
  readonly allowHighlightContrast = input<boolean>();

  private readonly video = viewChild.required<ElementRef<HTMLVideoElement>>('video');
  private running = true;

  protected readonly targets = targets;
  protected readonly selectedTarget = linkedSignal(() => this.whichColour());
  protected readonly colours = linkedSignal((): Branding => {
    const { bgColor, textColor, highlight, highlightContrast } = this.branding();
    return { bgColor, textColor, highlight, ...(this.allowHighlightContrast() && { highlightContrast }) };
  });
  protected readonly hexCode = signal(NO_READING);
  protected readonly torchOn = signal(false);
  protected readonly notAllowed = signal(false);
  protected readonly noCamera = signal(false);
  /** The distance of the mark from the top of the video. */
  protected readonly markerTop = signal('50%');
  protected readonly hasReading = computed(() => this.hexCode() !== NO_READING);

  async ionViewDidEnter(): Promise<void> {
    const { nativeElement: video } = this.video();
    const cameraState = await this.camera.start(video);
    const isCameraOn = cameraState === 'on';
    this.noCamera.set(!isCameraOn);
    await wait(CAMERA_START_MS);
    const wasClosed = !this.running;
    if (!isCameraOn || wasClosed) {
      this.stop();
      return;
    }

    await this.toggleTorch();
    requestAnimationFrame(() => this.updateReading(video));
  }

  /** Also runs if people leave the page with the phone's back button. The camera has to stop then, too. */
  ngOnDestroy(): void {
    this.stop();
  }

  protected selectTarget(key: BrandColour): void {
    const previousKey = this.selectedTarget();
    this.selectedTarget.set(key);
    const isAllowed = key !== 'highlightContrast' || this.allowHighlightContrast();
    if (isAllowed) return;

    // Explain for two seconds that this colour isn't allowed, and then return to the previous one.
    this.notAllowed.set(true);
    setTimeout(() => {
      this.notAllowed.set(false);
      if (this.selectedTarget() === key) {
        this.selectedTarget.set(previousKey);
      }
    }, 2000);
  }

  /** Uses the colour below the mark for the selected target, such as the background. */
  protected setColor(): void {
    if (this.notAllowed()) return;

    const target = this.selectedTarget();
    const scannedColour = this.hexCode();
    this.colours.update((colours) => ({ ...colours, [target]: scannedColour }));
  }

  protected async toggleTorch(): Promise<void> {
    const isOn = !this.torchOn();
    this.torchOn.set(isOn);
    await this.camera.setFlashMode(isOn ? 'torch' : 'off');
  }

  protected done(): void {
    void this.close(this.colours());
  }

  /** Reads the colour below the mark, and then again for each picture that the screen shows. */
  private updateReading(video: HTMLVideoElement): void {
    if (!this.running) return;

    const colour = readColour(video);
    if (colour) {
      this.hexCode.set(colour);
    }
    this.markerTop.set(markerTopIn(video));
    requestAnimationFrame(() => this.updateReading(video));
  }

  private stop(): void {
    this.running = false;
    this.camera.stop();
  }
}

/** Calculates where the mark is on the screen. The video fills its area, so its edges may be cut off. */
function markerTopIn({ videoWidth, videoHeight, clientWidth, clientHeight }: HTMLVideoElement): string {
  const scale = Math.max(clientWidth / videoWidth, clientHeight / videoHeight);
  const { y: readingY } = readingPosition(videoWidth, videoHeight);
  const distanceFromVideoCentre = readingY - videoHeight / 2;
  const screenCentre = clientHeight / 2;
  return `${screenCentre + distanceFromVideoCentre * scale}px`;
}
