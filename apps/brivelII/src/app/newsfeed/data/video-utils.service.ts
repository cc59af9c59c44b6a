import { inject, Service } from '@angular/core';
import { PlatformService } from '@app/platform/data/platform.service';
import { toMediaUrl } from '@app/platform/data/urls';
import { WebsocketService } from '@app/session/data/websocket.service';
import { PlayPauseService } from '@app/shared/data/media/play-pause.service';
import type { SketchData } from '@common/wire/chats';

/** Plays one video of the newsfeed at a time, and remembers whether videos start with sound. */
@Service()
export class VideoUtilsService {
  private readonly isNative = inject(PlatformService).isNative;
  private readonly playPause = inject(PlayPauseService);
  private readonly socket = inject(WebsocketService);

  muted = true;
  lastVideo?: HTMLVideoElement;

  pause(): void {
    this.lastVideo?.pause();
  }

  /** On a phone, videos always start without sound. */
  getAutoPlayMuted(): boolean {
    if (this.isNative) {
      this.muted = true;
    }
    return this.muted;
  }

  setMuted(muted: boolean): void {
    this.muted = muted;
    if (this.lastVideo) {
      this.lastVideo.muted = muted;
    }
  }

  /** Pauses the previous video, so that only one plays at a time in the whole app. */
  pausePreviousVideo(video: HTMLVideoElement): void {
    if (this.lastVideo !== video) {
      this.pause();
    }
    this.lastVideo = video;
    this.playPause.setLastPlaying(video);
  }

  /** Requests temporary addresses of a video, sorted by quality. */
  async requestSources({ customPracticeId }: Pick<SketchData, 'customPracticeId'>): Promise<string[]> {
    const { URLs } = await this.socket.request('getEmbeddableTempUrl', {
      customPracticeId,
      alwaysMediaURLs: true,
      oldPracticeCode: -1,
      optimisedVersions: true,
    });
    const urlsByQuality = [
      URLs.m3u8ExpiringUrl,
      URLs.mp4HdExpiringUrl,
      URLs.mp4ExpiringUrl,
      URLs.webmExpiringUrl,
      URLs.expiringUrl,
    ];
    return urlsByQuality.flatMap((url) => (url ? [toMediaUrl(url)] : []));
  }
}
