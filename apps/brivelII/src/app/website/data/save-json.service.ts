import { inject, Injectable } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { type Observable, throwError } from 'rxjs';

/** Saves the files of a club's website, such as its texts, settings and sponsors. */
@Injectable({ providedIn: 'root' })
export class SaveJsonService {
  private readonly account = inject(UserAccountService);
  private readonly http = inject(HttpService);

  /**
   * Saves a file in the folder of the club with this address book. If the previous content is given as `before`, the
   * server merges a JSON file with other people's changes. Emits "error" if the server refuses.
   */
  save(
    userAccountId: number,
    addressBookId: number,
    contents: unknown,
    fileName: string,
    before?: unknown,
  ): Observable<string> {
    if (/\\|(^|\/)\.{1,2}(\/|$)/.test(fileName)) {
      return throwError(() => new Error(`${fileName} leads out of the club's folder`));
    }
    const form = {
      userAccountId,
      addressBookId,
      contents: fileName.includes('.json') ? JSON.stringify(contents) : plain(String(contents)),
      fileName,
      ...(before !== undefined && { before: JSON.stringify(before) }),
    };
    const { userHash } = this.account.getCurrentUser();
    return this.http.brivelPostEscape('/brivel/WriteWebsiteJSON.do?dec=none', form, userHash);
  }
}

/** The server decodes these characters again, so they have to be escaped. */
const plain = (text: string) => text.replaceAll('%', '&#37;').replaceAll('+', '&#43;');
