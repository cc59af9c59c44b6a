import { Injectable } from '@angular/core';

/** Lets one video play at a time. */
@Injectable({ providedIn: 'root' })
export class PlayPauseService {
  private lastPlaying?: HTMLVideoElement;

  /** Stops the one that played before. */
  setLastPlaying(video: HTMLVideoElement): void {
    if (video !== this.lastPlaying) {
      this.pauseVideo();
    }
    this.lastPlaying = video;
  }

  pauseVideo(): void {
    if (!this.lastPlaying) return;
    this.lastPlaying.controls = true;
    this.lastPlaying.pause();
  }
}
