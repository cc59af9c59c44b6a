import { Service } from '@angular/core';

export interface VideoInfo {
  width: number;
  height: number;
  /** The length in seconds. */
  duration: number;
}

/**
 * If a browser shows no picture of a video after this time, the whole file is loaded. Some browsers can't show one with
 * only the metadata.
 */
const FULL_LOAD_DELAY_MS = 1000;

/** Reads information and pictures from video files. */
@Service()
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
      const thumbnailTime = Math.min(0.5, (video.duration || 1) / 2);
      await seekTo(video, thumbnailTime);
      const canvas = document.createElement('canvas');
      canvas.height = Math.min(height, video.videoHeight);
      canvas.width = Math.round((canvas.height * video.videoWidth) / video.videoHeight);
      canvas.getContext('2d')?.drawImage(video, 0, 0, canvas.width, canvas.height);
      return toJpeg(canvas);
    });
  }

  /** Fills the canvas with a row of frames from the whole video. */
  async drawFrames(file: Blob, canvas: HTMLCanvasElement, signal: AbortSignal): Promise<void> {
    await this.withOpenVideo(file, undefined, async (video) => {
      const frameWidth = Math.ceil((canvas.height * video.videoWidth) / video.videoHeight);
      for (let x = 0; x < canvas.width; x += frameWidth) {
        const frameCentre = Math.min(x + frameWidth / 2, canvas.width);
        const frameTime = (frameCentre / canvas.width) * video.duration;
        await seekTo(video, frameTime);
        if (signal.aborted) return;

        canvas.getContext('2d')?.drawImage(video, x, 0, frameWidth, canvas.height);
      }
    });
  }

  /** Loads a video, runs `readVideo`, and releases the memory afterwards. If an element is given, it keeps the video. */
  private async withOpenVideo<T>(
    file: Blob,
    element: HTMLVideoElement | undefined,
    readVideo: (video: HTMLVideoElement) => Promise<T>,
  ): Promise<T> {
    const video = element ?? document.createElement('video');
    const url = URL.createObjectURL(file);
    video.muted = true;
    video.playsInline = true;
    // With "auto", browsers load so much of a long video that the app freezes when this memory is released.
    video.preload = element ? 'auto' : 'metadata';
    const fullLoadTimer = setTimeout(() => {
      video.preload = 'auto';
    }, FULL_LOAD_DELAY_MS);
    try {
      await loadVideo(video, url);
      return await readVideo(video);
    } finally {
      clearTimeout(fullLoadTimer);
      if (!element) {
        video.removeAttribute('src');
        video.load();
        URL.revokeObjectURL(url);
      }
    }
  }
}

/** Resolves when the first picture has loaded. */
function loadVideo(video: HTMLVideoElement, url: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const fail = () => reject(new Error('This video can’t be played'));
    video.addEventListener('loadeddata', () => resolve(), { once: true });
    video.addEventListener('error', fail, { once: true });
    video.src = url;
  });
}

function toJpeg(canvas: HTMLCanvasElement): Promise<Blob> {
  return new Promise((resolve, reject) => {
    const handleBlob = (blob: Blob | null) => {
      if (blob) {
        resolve(blob);
      } else {
        reject(new Error('No picture'));
      }
    };
    canvas.toBlob(handleBlob, 'image/jpeg', 0.8);
  });
}

/** Shows the frame at this time, in seconds. */
export function seekTo(video: HTMLVideoElement, time: number): Promise<void> {
  return new Promise((resolve) => {
    video.addEventListener('seeked', () => resolve(), { once: true });
    video.currentTime = time;
  });
}
