import { Injectable } from '@angular/core';
import { Environment } from '@common/environment';
import { sampleVideos } from '@common/posts/samples';
import { FilmRecorder } from './film-recorder';

/** "on", or why there is no picture: the person doesn't allow it, another app has the camera, or there is none. */
export type CameraState = 'on' | 'refused' | 'busy' | 'none';

/** The picture of the camera on the back of the device, live. */
@Injectable({ providedIn: 'root' })
export class CameraPreviewService {
  private stream?: MediaStream;
  private recording?: FilmRecorder;
  /** Whoever leaves before the device has answered has no camera running behind them. */
  private turn = 0;

  /** `lost` is called when the device takes the camera away again. */
  async start(video: HTMLVideoElement, lost?: () => void): Promise<CameraState> {
    this.stop();
    const { turn } = this;
    try {
      const wanted = { video: { facingMode: 'environment' } };
      const stream = await navigator.mediaDevices.getUserMedia(wanted);
      if (turn !== this.turn) {
        end(stream);
        return 'busy';
      }
      this.stream = video.srcObject = stream;
      for (const track of stream.getTracks()) {
        track.addEventListener('ended', () => turn === this.turn && lost?.());
      }
      await video.play();
      return 'on';
    } catch (error) {
      console.warn('No camera', error);
      if (location.hostname === Environment.developmentHostName && (await this.playSample(video)))
        return 'on';
      return states[(error as Error).name] ?? 'none';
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
    this.turn++;
    // That also ends the light.
    if (this.stream) {
      end(this.stream);
    }
    this.stream = undefined;
  }

  /** False when the device can't record. */
  startRecordVideo(): boolean {
    try {
      this.recording = this.stream && FilmRecorder.start(this.stream, `walk-on-${Date.now()}`);
    } catch (error) {
      console.warn('No recording', error);
      this.recording = undefined;
    }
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

function end(stream: MediaStream): void {
  for (const track of stream.getTracks()) {
    track.stop();
  }
}

const states: Record<string, CameraState> = {
  NotAllowedError: 'refused',
  SecurityError: 'refused',
  NotReadableError: 'busy',
  AbortError: 'busy',
};
