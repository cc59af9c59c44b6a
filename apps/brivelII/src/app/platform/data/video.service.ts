import { Injectable } from '@angular/core';

export interface VideoInfo {
  width: number;
  height: number;
  /** The length in seconds. */
  duration: number;
}

/**
 * After this many milliseconds, the whole file is loaded. Some browsers need more than the metadata to show a picture.
 */
const FULL_LOAD_DELAY_MS = 1000;

/** Reads information and pictures from video files. */
@Injectable({ providedIn: 'root' })
export class VideoService {
  /**
   * Returns the size and the length of a video. Throws an error if the device can't play it. If an element is given, it
   * then shows the video.
   */
  async getInfo(file: Blob, element?: HTMLVideoElement): Promise<VideoInfo> {
    return this.withOpenVideo(file, element, async (video) => {
      const { videoWidth: width, videoHeight: height, duration } = video;
      return { width, height, duration };
    });
  }

  /** Creates a preview image from the beginning of the video. `height` is in pixels. */
  async makeThumbnail(file: Blob, height: number): Promise<Blob> {
    return this.withOpenVideo(file, undefined, async (video) => {
      // The first frame is often black.
      await seekTo(video, Math.min(0.5, (video.duration || 1) / 2));
      const canvas = document.createElement('canvas');
      canvas.height = Math.min(height, video.videoHeight);
      canvas.width = Math.round((canvas.height * video.videoWidth) / video.videoHeight);
      canvas.getContext('2d')?.drawImage(video, 0, 0, canvas.width, canvas.height);
      return new Promise<Blob>((resolve, reject) => {
        canvas.toBlob((blob) => (blob ? resolve(blob) : reject(new Error('No picture'))), 'image/jpeg', 0.8);
      });
    });
  }

  /** Fills the canvas with a row of frames from the whole video. */
  async drawFrames(file: Blob, canvas: HTMLCanvasElement, signal: AbortSignal): Promise<void> {
    await this.withOpenVideo(file, undefined, async (video) => {
      const width = Math.ceil((canvas.height * video.videoWidth) / video.videoHeight);
      for (let x = 0; x < canvas.width; x += width) {
        await seekTo(video, (Math.min(x + width / 2, canvas.width) / canvas.width) * video.duration);
        if (signal.aborted) return;
        canvas.getContext('2d')?.drawImage(video, x, 0, width, canvas.height);
      }
    });
  }

  private async withOpenVideo<T>(
    file: Blob,
    element: HTMLVideoElement | undefined,
    read: (video: HTMLVideoElement) => Promise<T>,
  ): Promise<T> {
    const video = element ?? document.createElement('video');
    const address = URL.createObjectURL(file);
    video.muted = true;
    video.playsInline = true;
    // The browser would load so much of a long video that the app freezes when this memory is freed.
    video.preload = element ? 'auto' : 'metadata';
    const timer = setTimeout(() => (video.preload = 'auto'), FULL_LOAD_DELAY_MS);
    try {
      await new Promise<void>((resolve, reject) => {
        video.addEventListener('loadeddata', () => resolve(), { once: true });
        video.addEventListener('error', () => reject(new Error('This video can’t be played')), {
          once: true,
        });
        video.src = address;
      });
      return await read(video);
    } finally {
      clearTimeout(timer);
      if (!element) {
        video.removeAttribute('src');
        video.load();
        URL.revokeObjectURL(address);
      }
    }
  }
}

function seekTo(video: HTMLVideoElement, time: number): Promise<void> {
  return new Promise((resolve) => {
    video.addEventListener('seeked', () => resolve(), { once: true });
    video.currentTime = time;
  });
}
