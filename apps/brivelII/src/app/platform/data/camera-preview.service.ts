import { Injectable } from '@angular/core';
import { Environment } from '@common/environment';
import { sampleVideos } from '@common/posts/samples';
import { VideoRecorder } from './film-recorder';

/** Whether the camera is on. If not: the person refused access, another app uses the camera, or the device has none. */
export type CameraState = 'on' | 'refused' | 'busy' | 'none';

/** Shows the live picture of the device's rear camera. */
@Injectable({ providedIn: 'root' })
export class CameraPreviewService {
  private stream?: MediaStream;
  private recording?: VideoRecorder;
  /**
   * Changes with each start and stop. If the camera only starts after the person has left the page, this shows that it
   * has to be turned off again.
   */
  private startNumber = 0;

  /** Shows the camera's picture in the video element. `lost` is called if the device turns the camera off by itself. */
  async start(video: HTMLVideoElement, onTurnedOff?: () => void): Promise<CameraState> {
    this.stop();
    const { startNumber } = this;
    try {
      const wanted = { video: { facingMode: 'environment' } };
      const stream = await navigator.mediaDevices.getUserMedia(wanted);
      if (startNumber !== this.startNumber) {
        stopTracks(stream);
        return 'busy';
      }
      this.stream = video.srcObject = stream;
      for (const track of stream.getTracks()) {
        track.addEventListener('ended', () => startNumber === this.startNumber && onTurnedOff?.());
      }
      await video.play();
      return 'on';
    } catch (error) {
      console.warn('No camera', error);
      if (location.hostname === Environment.developmentHostName && (await this.playSampleVideo(video)))
        return 'on';
      return CAMERA_STATE_BY_ERROR[(error as Error).name] ?? 'none';
    }
  }

  /** During development, a sample video replaces a missing camera. */
  private async playSampleVideo(video: HTMLVideoElement): Promise<boolean> {
    const src = `${Environment.mediaStorage}/${sampleVideos[0]}`;
    Object.assign(video, { src, crossOrigin: 'anonymous', loop: true, muted: true });
    await video.play();
    video.playbackRate = 0.5;
    this.stream = (video as HTMLVideoElement & { captureStream(): MediaStream }).captureStream();
    return true;
  }

  stop(): void {
    this.startNumber++;
    // Stopping the stream also turns off the camera's light.
    if (this.stream) {
      stopTracks(this.stream);
    }
    this.stream = undefined;
  }

  /** Starts to record a video. Returns false if the device can't. */
  startRecordVideo(): boolean {
    try {
      this.recording = this.stream && VideoRecorder.start(this.stream, `walk-on-${Date.now()}`);
    } catch (error) {
      console.warn('No recording', error);
      this.recording = undefined;
    }
    return !!this.recording;
  }

  /** Ends the recording and returns its file, or undefined if nothing was being recorded. */
  async stopRecordVideo(): Promise<File | undefined> {
    const { recording } = this;
    this.recording = undefined;
    return recording?.stop();
  }

  /** Turns the camera's light on or off. Cameras without a light ignore this. */
  async setFlashMode(mode: 'torch' | 'off'): Promise<void> {
    const light = { torch: mode === 'torch' } as MediaTrackConstraintSet;
    for (const track of this.stream?.getVideoTracks() ?? []) {
      await track.applyConstraints({ advanced: [light] }).catch(() => undefined);
    }
  }
}

function stopTracks(stream: MediaStream): void {
  for (const track of stream.getTracks()) {
    track.stop();
  }
}

const CAMERA_STATE_BY_ERROR: Record<string, CameraState> = {
  NotAllowedError: 'refused',
  SecurityError: 'refused',
  NotReadableError: 'busy',
  AbortError: 'busy',
};
