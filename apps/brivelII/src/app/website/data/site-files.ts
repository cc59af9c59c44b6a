import { inject, Injectable } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import type { ClubRecord } from '@common/wire/session';
import { firstValueFrom } from 'rxjs';

type Club = Pick<ClubRecord, 'dravoVoucherId'>;

/** Reads the files in which a club's website keeps its texts, settings and sponsors. */
@Injectable({ providedIn: 'root' })
export class SiteFilesReader {
  private readonly account = inject(UserAccountService);
  private readonly http = inject(HttpService);
  private readonly generalUtils = inject(GeneralUtilsService);

  /** Undefined when the club has no such file, or it can't be read now. */
  read<T>(club: Club, name: string): Promise<T | undefined> {
    return this.find<T>(club, name).catch(() => undefined);
  }

  /** Undefined when the club has no such file. Fails when nobody can say. */
  async find<T>(club: Club, name: string): Promise<T | undefined> {
    try {
      const text = await this.readText(club, name);
      const content: unknown = text ? JSON.parse(text) : undefined;
      // A copy of a file holds its text once more.
      return (typeof content === 'string' ? JSON.parse(content) : content) as T | undefined;
    } catch (error) {
      if (isMissing(error)) return undefined;
      throw error;
    }
  }

  /** Fails when there is no such file, which `isMissing` tells from other troubles. */
  readText({ dravoVoucherId }: Club, name: string): Promise<string> {
    const path = name.split('/').map(encodeURIComponent).join('/');
    const folder = `/brivel/websites${this.generalUtils.getDirectoryFromId(dravoVoucherId)}`;
    // Drafts, and reports for a team, are for members.
    const { userHash } = this.account.getCurrentUser();
    return firstValueFrom(this.http.absoluteGetText(`${folder}/${path}?dt=${Date.now()}`, userHash));
  }
}

/** Whether a file couldn't be read because the club has none of that name. */
export function isMissing(failure: unknown): boolean {
  const text = String(failure);
  return text.includes('HTTP ERROR') && text.includes('404');
}
