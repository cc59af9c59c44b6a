import { HttpClient } from '@angular/common/http';
import { inject, Injectable } from '@angular/core';
import { Environment } from '@common/environment';
import { MINUTE_MS } from '@common/time';
import { firstValueFrom } from 'rxjs';

/** A short video that shows what the product can do. Its texts may hold markup. */
export interface Reel {
  customPracticeId: number;
  title: string;
  type: string;
  /** Path of its picture. */
  imageSource: string;
  shortStory: string;
  helpLink?: string;
  priority: number;
  /** Not for adverts. */
  brivelOnly?: boolean;
  videoData?: VideoData;
  /** Until when these addresses play; without it they always do. */
  playsUntil?: number;
}

/** Addresses of the same video, of which a browser plays the first that it can. */
export type VideoData = Partial<Record<(typeof videoKinds)[number][0], string>>;

export const videoKinds = [
  ['optimisedMp4', 'video/mp4'],
  ['optimisedWebm', 'video/webm'],
  ['mp4', 'video/mp4'],
  ['quicktime', 'video/quicktime'],
  ['original', ''],
] as const;

/** Minutes for which an address plays. */
const expiry = 60;

@Injectable({ providedIn: 'root' })
export class ReelsService {
  private readonly http = inject(HttpClient);
  private readonly host = Environment.appName === 'brivel' ? Environment.webHost : Environment.makerHost;

  async load(advert: boolean): Promise<Reel[]> {
    const reels = await this.get<Reel[]>('/bweb/21/brivelReels.json', { dt: String(Date.now()) });
    return advert ? reels.filter(({ brivelOnly }) => !brivelOnly) : reels;
  }

  /** The reel with addresses that play: an app that stays open for hours needs new ones. */
  async playable(reel: Reel): Promise<Reel> {
    const now = Date.now();
    if (reel.videoData && now < (reel.playsUntil ?? Infinity)) return reel;
    const videoData = await this.get<VideoData>('/drills/Sketch/GetEmbedableTempUrl.do', {
      cpId: String(reel.customPracticeId),
      opc: '',
      em: String(expiry),
      optimisedVersions: 'true',
    });
    return { ...reel, videoData, playsUntil: now + expiry * MINUTE_MS };
  }

  private get<T>(path: string, params: Record<string, string>): Promise<T> {
    const headers = { accept: 'application/xml' };
    return firstValueFrom(this.http.get<T>(this.host + path, { params, headers }));
  }
}

/** Those first that the person has not watched, when it is known which those are. */
export function sortReels(reels: readonly Reel[], watched?: readonly string[]): Reel[] {
  if (!watched) return [...reels].sort((one, other) => one.priority - other.priority);
  const key = ({ customPracticeId, priority }: Reel) =>
    `${watched.includes(String(customPracticeId)) ? 'z' : 'a'}${priority}`;
  return [...reels].sort((one, other) => (key(one) < key(other) ? -1 : Number(key(one) > key(other))));
}
