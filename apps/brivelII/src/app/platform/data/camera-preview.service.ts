import { Service } from '@angular/core';
import { Environment } from '@common/environment';
import { sampleVideos } from '@common/posts/samples';
import { VideoRecorder } from './film-recorder';

/**
 * Whether the camera is on. It is off if the person refused access ("refused"), if another app uses the camera
 * ("busy"), or if the device has no camera ("none").
 */
export type CameraState = 'on' | 'refused' | 'busy' | 'none';

/** Shows the live picture of the device's rear camera. */
@Service()
export class CameraPreviewService {
  private stream?: MediaStream;
  private recording?: VideoRecorder;
  /**
   * Changes with each start and stop. If the camera only starts after the person has left the page, this shows that it
   * has to be turned off again.
   */
  private startNumber = 0;

  /** Shows the camera's picture in the video element. Calls `onTurnedOff` if the device turns the camera off by itself. */
  async start(video: HTMLVideoElement, onTurnedOff?: () => void): Promise<CameraState> {
    this.stop();
    const { startNumber } = this;
    const isStillNeeded = () => startNumber === this.startNumber;
    try {
      const rearCamera = { video: { facingMode: 'environment' } };
      const stream = await navigator.mediaDevices.getUserMedia(rearCamera);
      if (!isStillNeeded()) {
        stopTracks(stream);
        return 'busy';
      }

      this.stream = stream;
      video.srcObject = stream;
      for (const track of stream.getTracks()) {
        track.addEventListener('ended', () => {
          if (isStillNeeded()) {
            onTurnedOff?.();
          }
        });
      }
      await video.play();
      return 'on';
    } catch (error) {
      console.warn('No camera', error);
      const isDevelopment = location.hostname === Environment.developmentHostName;
      if (isDevelopment) {
        await this.playSampleVideo(video);
        return 'on';
      }
      return CAMERA_STATE_BY_ERROR[(error as Error).name] ?? 'none';
    }
  }

  /** During development, a sample video replaces a missing camera. */
  private async playSampleVideo(video: HTMLVideoElement): Promise<void> {
    video.src = `${Environment.mediaStorage}/${sampleVideos[0]}`;
    video.crossOrigin = 'anonymous';
    video.loop = true;
    video.muted = true;
    await video.play();
    video.playbackRate = 0.5;
    this.stream = (video as HTMLVideoElement & { captureStream(): MediaStream }).captureStream();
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
    const lightSetting = { torch: mode === 'torch' } as MediaTrackConstraintSet;
    const videoTracks = this.stream?.getVideoTracks() ?? [];
    for (const track of videoTracks) {
      await track.applyConstraints({ advanced: [lightSetting] }).catch(() => undefined);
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
