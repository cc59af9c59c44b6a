import { HttpClient } from '@angular/common/http';
import { inject, Service } from '@angular/core';
import { Environment } from '@common/environment';
import { MINUTE_MS } from '@common/time';
import { firstValueFrom } from 'rxjs';

/** A short video about a feature of the app. Its texts may contain HTML. */
export interface Reel {
  customPracticeId: number;
  title: string;
  type: string;
  /** The path of the preview image. */
  imageSource: string;
  shortStory: string;
  helpLink?: string;
  priority: number;
  /** Hides the video from people who aren't signed in. */
  brivelOnly?: boolean;
  videoData?: VideoData;
  /** The time until which the addresses in `videoData` are valid. Without it, they are always valid. */
  playsUntil?: number;
}

/** The addresses of the same video in several formats. The browser plays the first one that it supports. */
export type VideoData = Partial<Record<(typeof videoFormats)[number][0], string>>;

export const videoFormats = [
  ['optimisedMp4', 'video/mp4'],
  ['optimisedWebm', 'video/webm'],
  ['mp4', 'video/mp4'],
  ['quicktime', 'video/quicktime'],
  ['original', ''],
] as const;

/** The number of minutes for which a video's address is valid. */
const URL_LIFETIME_MINUTES = 60;

@Service()
export class ReelsService {
  private readonly http = inject(HttpClient);
  private readonly host = Environment.appName === 'brivel' ? Environment.webHost : Environment.makerHost;

  async loadReels(isPublic: boolean): Promise<Reel[]> {
    const reels = await this.requestJson<Reel[]>('/bweb/21/brivelReels.json', { dt: String(Date.now()) });
    return isPublic ? reels.filter(({ brivelOnly }) => !brivelOnly) : reels;
  }

  /** Returns the video with valid addresses. If the app stays open for hours, they have to be requested again. */
  async withValidAddresses(reel: Reel): Promise<Reel> {
    const now = Date.now();
    const isValid = reel.videoData && now < (reel.playsUntil ?? Infinity);
    if (isValid) return reel;

    const videoData = await this.requestJson<VideoData>('/drills/Sketch/GetEmbedableTempUrl.do', {
      cpId: String(reel.customPracticeId),
      opc: '',
      em: String(URL_LIFETIME_MINUTES),
      optimisedVersions: 'true',
    });
    return { ...reel, videoData, playsUntil: now + URL_LIFETIME_MINUTES * MINUTE_MS };
  }

  private requestJson<T>(path: string, params: Record<string, string>): Promise<T> {
    const headers = { accept: 'application/xml' };
    return firstValueFrom(this.http.get<T>(this.host + path, { params, headers }));
  }
}

/** Sorts the videos by priority. If the watched ones are known, they come last. */
export function sortReels(reels: readonly Reel[], watchedIds?: readonly string[]): Reel[] {
  if (!watchedIds) return [...reels].sort((a, b) => a.priority - b.priority);

  const sortKey = ({ customPracticeId, priority }: Reel) => {
    const isWatched = watchedIds.includes(String(customPracticeId));
    return `${isWatched ? 'z' : 'a'}${priority}`;
  };
  return [...reels].sort((a, b) => {
    if (sortKey(a) === sortKey(b)) return 0;
    return sortKey(a) < sortKey(b) ? -1 : 1;
  });
}
