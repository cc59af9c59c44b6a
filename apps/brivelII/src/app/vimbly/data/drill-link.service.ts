/*
 * Turns a pasted address into the media data of a post. The form of the address decides which of
 * three lookups runs, and each result has just one of the keys `drill`, `session` or `vodix`.
 * Drills and session plans are read from the web host with `getJson`, and coaching videos are
 * requested from the video site.
 */
import { inject, Service } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { Environment } from '@common/environment';
import type { VimblyMediaSectionData } from '@common/wire/vimbly';
import { firstValueFrom } from 'rxjs';

type DrillMedia = Pick<VimblyMediaSectionData, 'drill' | 'session' | 'vodix'>;
type JsonRecord = Record<string, unknown>;

/** Returns AB-12 for "…-passing-AB-12.jsp", and 12345 for "…-12345.jsp". */
export function drillCodeOf(address: string): string {
  const addressParts = address.replace(/\.jsp.*$/, '').split('-');
  const lastPart = addressParts.at(-1) ?? '';
  // "12" from "AB-12" has 2 characters, so the part before it is added. "12345" has 5 and stands
  // alone.
  const isCodeInTwoParts = lastPart.length < 4;
  return isCodeInTwoParts ? addressParts.slice(-2).join('-') : lastPart;
}

/** Finds the drill, session plan or coaching video that belongs to an address. */
@Service()
export class DrillLinkService {
  private readonly http = inject(HttpService);

  /** Returns undefined if nothing was found. */
  async findByAddress(address: string): Promise<DrillMedia | undefined> {
    // Without the protocol, the comparison works for addresses with http, https or neither.
    const videoHost = Environment.drills.videoSite.replace(/^https?:\/\//, '');
    if (address.includes('/sessionPlans/')) return this.findSessionPlan(address);
    if (address.includes(videoHost)) return this.findCoachingVideo(address);

    const drills = await this.getJson<JsonRecord[]>('/drills/FindDrill.do', { opc: drillCodeOf(address) });
    const drill = drills?.[0];
    return drill && { drill };
  }

  private async findSessionPlan(address: string): Promise<DrillMedia | undefined> {
    const query = { seId: drillCodeOf(address) };
    const session = await this.getJson<JsonRecord>('/drills/JSON/Session.do', query);
    // An empty object also means that nothing was found.
    const isFound = !!session && Object.keys(session).length > 0;
    return isFound ? { session } : undefined;
  }

  private async findCoachingVideo(address: string): Promise<DrillMedia | undefined> {
    // Cuts the address at "?ft", so that ".../abc?ft=1" gives the id "abc".
    const pageAddress = address.replace(/\?ft.*$/, '');
    const assetId = pageAddress.split('/').at(-1) ?? '';
    const url = `${Environment.drills.videoSite}/api/asset/published`;
    const { asset } = await firstValueFrom(
      this.http.postJsonContent<{ asset?: JsonRecord }>(url, { assetId }),
    );
    // Keeps the address as it was entered, including the part cut off above. These two keys
    // replace any of the same name in the asset.
    return asset && { vodix: { ...asset, currentUrl: address, sportName: 'vodix' } };
  }

  /**
   * Encodes the query values and adds `dec` to each request. If the request fails, the promise
   * rejects instead of giving undefined.
   */
  private getJson<T>(path: string, query: Record<string, string>): Promise<T | undefined> {
    const parameters = new URLSearchParams({ ...query, dec: 'none' });
    return firstValueFrom(this.http.get<T>(`${Environment.webHost}${path}?${parameters}`));
  }
}
