import { inject, Injectable } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import type { ClubRecord } from '@common/wire/session';
import { firstValueFrom } from 'rxjs';

/** Reads the files in which a club's website keeps its texts, settings and sponsors. */
@Injectable({ providedIn: 'root' })
export class SiteFilesReader {
  private readonly http = inject(HttpService);
  private readonly utils = inject(GeneralUtilsService);

  /** Undefined when the club has no such file, or it can't be read now. */
  async read<T>(
    { dravoVoucherId }: Pick<ClubRecord, 'dravoVoucherId'>,
    name: string,
  ): Promise<T | undefined> {
    const path = name.split('/').map(encodeURIComponent).join('/');
    const folder = `/brivel/websites${this.utils.getDirectoryFromId(dravoVoucherId)}`;
    try {
      const text = await firstValueFrom(this.http.absoluteGetText(`${folder}/${path}?dt=${Date.now()}`));
      const content: unknown = text ? JSON.parse(text) : undefined;
      // A copy of a file holds its text once more.
      return (typeof content === 'string' ? JSON.parse(content) : content) as T | undefined;
    } catch {
      return undefined;
    }
  }
}
