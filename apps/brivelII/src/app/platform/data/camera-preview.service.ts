import { Injectable } from '@angular/core';
import { Environment } from '@common/environment';
import { sampleVideos } from '@common/posts/samples';
import { FilmRecorder } from './film-recorder';

/** The picture of the camera on the back of the device, live. */
@Injectable({ providedIn: 'root' })
export class CameraPreviewService {
  private stream?: MediaStream;
  private recording?: FilmRecorder;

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
      return location.hostname === Environment.developmentHostName && this.playSample(video);
    }
  }

  /** For work on the app a film stands in for the camera. */
  private async playSample(video: HTMLVideoElement): Promise<boolean> {
    const src = `${Environment.mediaStorage}/${sampleVideos[0]}`;
    Object.assign(video, { src, crossOrigin: 'anonymous', loop: true, muted: true });
    await video.play();
    video.playbackRate = 0.5;
    this.stream = (video as HTMLVideoElement & { captureStream(): MediaStream }).captureStream();
    return true;
  }

  stop(): void {
    // That also ends the light.
    for (const track of this.stream?.getTracks() ?? []) track.stop();
    this.stream = undefined;
  }

  /** False when the device can't record. */
  startRecordVideo(): boolean {
    this.recording = this.stream && FilmRecorder.start(this.stream, `walk-on-${Date.now()}`);
    return !!this.recording;
  }

  /** Answers with the film; with nothing when none was being made. */
  async stopRecordVideo(): Promise<File | undefined> {
    const { recording } = this;
    this.recording = undefined;
    return recording?.stop();
  }

  /** Not every camera has a light. */
  async setFlashMode(mode: 'torch' | 'off'): Promise<void> {
    const light = { torch: mode === 'torch' } as MediaTrackConstraintSet;
    for (const track of this.stream?.getVideoTracks() ?? []) {
      await track.applyConstraints({ advanced: [light] }).catch(() => undefined);
    }
  }
}
