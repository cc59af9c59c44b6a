import { inject, Service } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { type Observable, throwError } from 'rxjs';

/** Saves the files of a club's website, such as its texts, settings and sponsors. */
@Service()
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
    const leadsOutOfFolder = /\\|(^|\/)\.{1,2}(\/|$)/.test(fileName);
    if (leadsOutOfFolder) {
      return throwError(() => new Error(`${fileName} leads out of the club's folder`));
    }

    const isJson = fileName.includes('.json');
    const form = {
      userAccountId,
      addressBookId,
      contents: isJson ? JSON.stringify(contents) : escapeForServer(String(contents)),
      fileName,
      ...(before !== undefined && { before: JSON.stringify(before) }),
    };
    const { userHash } = this.account.getCurrentUser();
    return this.http.brivelPostEscape('/brivel/WriteWebsiteJSON.do?dec=none', form, userHash);
  }
}

/** Escapes "%" and "+", because the server decodes them when it saves a text. */
const escapeForServer = (text: string) => text.replaceAll('%', '&#37;').replaceAll('+', '&#43;');
