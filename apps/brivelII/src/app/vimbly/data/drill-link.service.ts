import { inject, Injectable } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { Environment } from '@common/environment';
import type { VimblyMediaSectionData } from '@common/wire/vimbly';
import { firstValueFrom } from 'rxjs';

type DrillMedia = Pick<VimblyMediaSectionData, 'drill' | 'session' | 'vodix'>;
type JsonRecord = Record<string, unknown>;

/** Returns AB-12 for "…-passing-AB-12.jsp", and 12345 for "…-12345.jsp". */
export function drillCodeOf(address: string): string {
  const parts = address.replace(/\.jsp.*$/, '').split('-');
  const last = parts.at(-1) ?? '';
  return last.length < 4 ? parts.slice(-2).join('-') : last;
}

/** Finds the drill, session plan or coaching video that belongs to an address. */
@Injectable({ providedIn: 'root' })
export class DrillLinkService {
  private readonly http = inject(HttpService);

  /** Returns undefined if nothing was found. */
  async findByAddress(address: string): Promise<DrillMedia | undefined> {
    const { videoSite } = Environment.drills;
    if (address.includes('/sessionPlans/')) {
      const session = await this.getJson<JsonRecord>('/drills/JSON/Session.do', {
        seId: drillCodeOf(address),
      });
      return isFilled(session) ? { session } : undefined;
    }
    if (address.includes(videoSite.replace(/^https?:\/\//, ''))) {
      const [, assetId = ''] = /([^/]+?)(?:\?ft.*)?$/.exec(address) ?? [];
      const { asset } = await firstValueFrom(
        this.http.postJsonContent<{ asset?: JsonRecord }>(`${videoSite}/api/asset/published`, { assetId }),
      );
      return asset && { vodix: { ...asset, currentUrl: address, sportName: 'vodix' } };
    }
    const drills = await this.getJson<JsonRecord[]>('/drills/FindDrill.do', { opc: drillCodeOf(address) });
    return drills?.[0] && { drill: drills[0] };
  }

  private getJson<T>(path: string, query: Record<string, string>): Promise<T | undefined> {
    const asked = new URLSearchParams({ ...query, dec: 'none' });
    return firstValueFrom(this.http.get<T>(`${Environment.webHost}${path}?${asked}`));
  }
}

const isFilled = (value?: JsonRecord): value is JsonRecord => !!value && Object.keys(value).length > 0;
