import { inject, Injectable } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import type { ClubRecord } from '@common/wire/session';
import { firstValueFrom } from 'rxjs';

type Club = Pick<ClubRecord, 'dravoVoucherId'>;

/** Reads the files of a club's website, such as its texts, settings and sponsors. */
@Injectable({ providedIn: 'root' })
export class SiteFilesReader {
  private readonly account = inject(UserAccountService);
  private readonly http = inject(HttpService);
  private readonly generalUtils = inject(GeneralUtilsService);

  /** Undefined if the file doesn't exist or can't be loaded. */
  read<T>(club: Club, name: string): Promise<T | undefined> {
    return this.find<T>(club, name).catch(() => undefined);
  }

  /** Undefined if the file doesn't exist. Throws if it can't be loaded. */
  async find<T>(club: Club, name: string): Promise<T | undefined> {
    try {
      const text = await this.readText(club, name);
      const content: unknown = text ? JSON.parse(text) : undefined;
      // In copied files, the JSON is encoded twice.
      return (typeof content === 'string' ? JSON.parse(content) : content) as T | undefined;
    } catch (error) {
      if (isMissing(error)) return undefined;
      throw error;
    }
  }

  /** Throws if the file can't be loaded. `isMissing` checks whether it doesn't exist. */
  readText({ dravoVoucherId }: Club, name: string): Promise<string> {
    const path = name.split('/').map(encodeURIComponent).join('/');
    const folder = `/brivel/websites${this.generalUtils.getDirectoryFromId(dravoVoucherId)}`;
    // Only members can read drafts and the internal reports of teams.
    const { userHash } = this.account.getCurrentUser();
    return firstValueFrom(this.http.absoluteGetText(`${folder}/${path}?dt=${Date.now()}`, userHash));
  }
}

/** Whether loading failed because the file doesn't exist. */
export function isMissing(failure: unknown): boolean {
  const text = String(failure);
  return text.includes('HTTP ERROR') && text.includes('404');
}
