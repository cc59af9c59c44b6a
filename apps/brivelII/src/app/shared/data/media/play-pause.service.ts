import { Service } from '@angular/core';

/** Makes sure that only one video plays at a time. */
@Service()
export class PlayPauseService {
  private lastPlaying?: HTMLVideoElement;

  /** Pauses the previous video. */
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
