import { Injectable } from '@angular/core';

export interface VideoInfo {
  /** In pixels. */
  width: number;
  height: number;
  /** In seconds. */
  duration: number;
  /** In bytes. */
  size: number;
}

/** So long a video may take to show its first picture. */
const patience = 10_000;

/** Looks into videos before they are uploaded. */
@Injectable({ providedIn: 'root' })
export class VideoEditorService {
  /** Undefined for what this device can't play. */
  getVideoInfo(file: Blob): Promise<VideoInfo | undefined> {
    return this.look(file, ({ videoWidth: width, videoHeight: height, duration }) => ({
      width,
      height,
      duration,
      size: file.size,
    }));
  }

  /** An early picture of it as a JPEG; undefined for what this device can't play. */
  createThumbnail(file: Blob, height = 400): Promise<Blob | undefined> {
    return this.look(file, async (video) => {
      const canvas = document.createElement('canvas');
      canvas.height = Math.min(height, video.videoHeight);
      canvas.width = Math.round((canvas.height * video.videoWidth) / video.videoHeight);
      canvas.getContext('2d')?.drawImage(video, 0, 0, canvas.width, canvas.height);
      const picture = await new Promise<Blob | null>((done) => canvas.toBlob(done, 'image/jpeg', 0.8));
      return picture ?? undefined;
    });
  }

  private async look<T>(file: Blob, look: (video: HTMLVideoElement) => T): Promise<Awaited<T> | undefined> {
    const video = document.createElement('video');
    video.muted = true;
    video.playsInline = true;
    video.preload = 'auto';
    video.src = URL.createObjectURL(file);
    try {
      await happens(video, 'loadeddata');
      // The very first picture is often black.
      video.currentTime = Math.min(1, video.duration / 2) || 0;
      await happens(video, 'seeked');
      return await look(video);
    } catch {
      return undefined;
    } finally {
      URL.revokeObjectURL(video.src);
      video.removeAttribute('src');
      video.load();
    }
  }
}

function happens(video: HTMLVideoElement, event: string): Promise<void> {
  return new Promise((done, fail) => {
    const timer = setTimeout(fail, patience);
    const end = (how: () => void) => () => {
      clearTimeout(timer);
      how();
    };
    video.addEventListener(event, end(done), { once: true });
    video.addEventListener('error', end(fail), { once: true });
  });
}
