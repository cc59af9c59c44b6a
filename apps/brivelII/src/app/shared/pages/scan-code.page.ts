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
      this.cameraStream = await navigator.mediaDevices.getUserMedia({ video: { facingMode: 'environment' } });
      if (this.isDestroyed) return this.stopCamera();
      video.srcObject = this.cameraStream;
      await video.play();
    } catch {
      this.isCameraUnavailable.set(true);
      return;
    }
    const { readCode } = await import('../data/read-code');
    while (!this.isDestroyed) {
      const text = await readCode(video).catch(() => undefined);
      if (text) return this.close(text);
      await wait(SCAN_INTERVAL_MS);
    }
  }

  ngOnDestroy(): void {
    this.isDestroyed = true;
    this.stopCamera();
  }

  protected async readCodeFromPhoto(event: Event): Promise<void> {
    const input = event.target as HTMLInputElement;
    const [file] = input.files ?? [];
    if (!file) return;

    const { readCode } = await import('../data/read-code');
    const text = await readCode(file).catch(() => undefined);
    input.value = '';
    if (text) {
      await this.close(text);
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
