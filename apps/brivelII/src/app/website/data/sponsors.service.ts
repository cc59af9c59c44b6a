import { inject, Injectable } from '@angular/core';
import { KeyValueStorage } from '@app/platform/data/key-value-storage';
import type { ClubRecord } from '@common/wire/session';
import type { SponsorList } from '@common/wire/website';
import { SiteFilesReader } from './site-files';

/** A copy counts for so long while nobody knows when the sponsors changed. */
const THREE_DAYS = 3 * 86_400_000;

interface Cached {
  lastCached: number;
  sponsors: SponsorList;
}

/** Who supports the club. */
@Injectable({ providedIn: 'root' })
export class SponsorsService {
  private readonly files = inject(SiteFilesReader);
  private readonly storage = inject(KeyValueStorage);

  /** From the device while its copy is fresh. Undefined when they are not known and can't be read now. */
  async getCachedSponsors(club: ClubRecord): Promise<SponsorList | undefined> {
    const key = `${club.dravoVoucherId}cachedSponsors`;
    const changed = club.sitesData?.sponsorsLastUpdated;
    const cached = read(await this.storage.get(key));
    if (cached && cached.lastCached > (changed || Date.now() - THREE_DAYS)) return cached.sponsors;

    const sponsors = await this.files.read<SponsorList>(club, 'sponsors.json');
    if (!sponsors) return cached?.sponsors;
    // On a full device they are read again next time.
    await this.storage
      .set(key, JSON.stringify({ lastCached: Date.now(), sponsors } satisfies Cached))
      .catch(() => undefined);
    return sponsors;
  }
}

function read(text: string | undefined): Cached | undefined {
  try {
    return text ? (JSON.parse(text) as Cached) : undefined;
  } catch {
    return undefined;
  }
}
