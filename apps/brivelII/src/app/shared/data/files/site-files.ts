import { inject, Service } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { ClubRecord } from '@common/wire/session';
import { firstValueFrom } from 'rxjs';
import { GeneralUtilsService } from '../general-utils.service';

type Club = Pick<ClubRecord, 'dravoVoucherId'>;

/** Reads the files of a club's website, such as its texts, settings and sponsors. */
@Service()
export class SiteFilesReader {
  private readonly account = inject(UserAccountService);
  private readonly http = inject(HttpService);
  private readonly generalUtils = inject(GeneralUtilsService);

  /** Loads a JSON file. Returns undefined if the file doesn't exist or can't be loaded. */
  readJsonIfPossible<T>(club: Club, name: string): Promise<T | undefined> {
    return this.readJson<T>(club, name).catch(() => undefined);
  }

  /** Loads a JSON file. Returns undefined if the file doesn't exist, and throws if it can't be loaded. */
  async readJson<T>(club: Club, name: string): Promise<T | undefined> {
    try {
      const text = await this.readText(club, name);
      if (!text) return undefined;

      const content: unknown = JSON.parse(text);
      // Some files contain JSON that was encoded twice.
      const isEncodedTwice = typeof content === 'string';
      return (isEncodedTwice ? JSON.parse(content) : content) as T;
    } catch (error) {
      if (isFileMissingError(error)) return undefined;
      throw error;
    }
  }

  /** Loads the text of a file. Throws if this fails. `isFileMissingError` says whether the file doesn't exist. */
  readText({ dravoVoucherId }: Club, name: string): Promise<string> {
    const path = name.split('/').map(encodeURIComponent).join('/');
    const folder = `/brivel/websites${this.generalUtils.getDirectoryFromId(dravoVoucherId)}`;
    // Send the person's credential, because only members can read drafts and the internal reports of teams.
    const { userHash } = this.account.getCurrentUser();
    return firstValueFrom(this.http.absoluteGetText(`${folder}/${path}?dt=${Date.now()}`, userHash));
  }
}

/** Whether loading failed because the file doesn't exist. */
export function isFileMissingError(failure: unknown): boolean {
  const text = String(failure);
  return text.includes('HTTP ERROR') && text.includes('404');
}
