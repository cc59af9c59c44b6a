import { Injectable } from '@angular/core';

/** The picture of the camera on the back of the device, live. */
@Injectable({ providedIn: 'root' })
export class CameraPreviewService {
  private stream?: MediaStream;

  /** False when there is no camera, or the person doesn't allow it. */
  async start(video: HTMLVideoElement): Promise<boolean> {
    this.stop();
    try {
      const wanted = { video: { facingMode: 'environment' } };
      this.stream = video.srcObject = await navigator.mediaDevices.getUserMedia(wanted);
      await video.play();
      return true;
    } catch (error) {
      console.warn('No camera', error);
      return false;
    }
  }

  stop(): void {
    // That also ends the light.
    for (const track of this.stream?.getTracks() ?? []) track.stop();
    this.stream = undefined;
  }

  /** Not every camera has a light. */
  async setFlashMode(mode: 'torch' | 'off'): Promise<void> {
    const light = { torch: mode === 'torch' } as MediaTrackConstraintSet;
    for (const track of this.stream?.getVideoTracks() ?? []) {
      await track.applyConstraints({ advanced: [light] }).catch(() => undefined);
    }
  }
}
