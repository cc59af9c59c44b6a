import { Component, type ElementRef, inject, type OnDestroy, signal, viewChild } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { wait } from '@common/wait';
import { TranslatePipe } from '@ngx-translate/core';
import { ModalScreen } from '../modal.service';

const SCAN_INTERVAL_MS = 150;

/** Reads a QR code with the camera or from a photo. */
@Component({
  selector: 'app-scan-code',
  imports: [ionic, TranslatePipe],
  templateUrl: './scan-code.page.html',
  styleUrl: './scan-code.page.css',
})
export class ScanCodePage extends ModalScreen<string> implements OnDestroy {
  private readonly toasts = inject(ToastService);

  private readonly video = viewChild.required<ElementRef<HTMLVideoElement>>('video');
  private cameraStream?: MediaStream;
  private isDestroyed = false;

  protected readonly isCameraUnavailable = signal(false);

  async ionViewDidEnter(): Promise<void> {
    const { nativeElement: video } = this.video();
    try {
      await this.startCamera(video);
    } catch {
      this.isCameraUnavailable.set(true);
      return;
    }
    if (!this.isDestroyed) {
      await this.closeWithScannedCode(video);
    }
  }

  private async startCamera(video: HTMLVideoElement): Promise<void> {
    this.cameraStream = await navigator.mediaDevices.getUserMedia({ video: { facingMode: 'environment' } });
    if (this.isDestroyed) {
      this.stopCamera();
      return;
    }
    video.srcObject = this.cameraStream;
    await video.play();
  }

  /** Looks for a code in the camera's picture until it finds one or the page is closed. */
  private async closeWithScannedCode(video: HTMLVideoElement): Promise<void> {
    const { readQrCode } = await import('../data/read-code');
    while (!this.isDestroyed) {
      const code = await readQrCode(video).catch(() => undefined);
      if (code) {
        await this.close(code);
        return;
      }
      await wait(SCAN_INTERVAL_MS);
    }
  }

  ngOnDestroy(): void {
    this.isDestroyed = true;
    this.stopCamera();
  }

  protected async readCodeFromPhoto(event: Event): Promise<void> {
    const fileInput = event.target as HTMLInputElement;
    const [photo] = fileInput.files ?? [];
    if (!photo) return;

    const { readQrCode } = await import('../data/read-code');
    const code = await readQrCode(photo).catch(() => undefined);
    // Empty the field, so that people can choose the same photo again.
    fileInput.value = '';
    if (code) {
      await this.close(code);
    } else {
      void this.toasts.presentToast('scanCode.nothing');
    }
  }

  protected async cancel(): Promise<void> {
    await this.close();
  }

  private stopCamera(): void {
    for (const track of this.cameraStream?.getTracks() ?? []) {
      track.stop();
    }
  }
}
