import { inject, Injectable } from '@angular/core';
import { PlatformService } from '@app/platform/data/platform.service';
import { toMediaUrl } from '@app/platform/data/urls';
import { WebsocketService } from '@app/session/data/websocket.service';
import { PlayPauseService } from '@app/shared/data/media/play-pause.service';
import type { SketchData } from '@common/wire/chats';

/** Which film of the feed plays, and whether films start with their sound. */
@Injectable({ providedIn: 'root' })
export class VideoUtilsService {
  private readonly isNative = inject(PlatformService).isNative;
  private readonly playing = inject(PlayPauseService);
  private readonly wss = inject(WebsocketService);

  muted = true;
  lastVideo?: HTMLVideoElement;

  pause(): void {
    this.lastVideo?.pause();
  }

  /** A phone in a pocket makes no noise by itself. */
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

  /** Only one plays at a time, here and elsewhere in the app. */
  started(video: HTMLVideoElement): void {
    if (this.lastVideo !== video) {
      this.pause();
    }
    this.lastVideo = video;
    this.playing.setLastPlaying(video);
  }

  /** Where a film can be played for a while, the best first. */
  async sources({ customPracticeId }: Pick<SketchData, 'customPracticeId'>): Promise<string[]> {
    const asked = {
      customPracticeId,
      alwaysMediaURLs: true,
      oldPracticeCode: -1,
      optimisedVersions: true,
    } as const;
    const { URLs } = await this.wss.request('getEmbeddableTempUrl', asked);
    const { m3u8ExpiringUrl, mp4HdExpiringUrl, mp4ExpiringUrl, webmExpiringUrl, expiringUrl } = URLs;
    return [m3u8ExpiringUrl, mp4HdExpiringUrl, mp4ExpiringUrl, webmExpiringUrl, expiringUrl].flatMap(
      (address) => (address ? toMediaUrl(address) : []),
    );
  }
}
