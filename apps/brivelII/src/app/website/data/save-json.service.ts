import { inject, Injectable } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { type Observable, throwError } from 'rxjs';

/** Writes the files in which a club's website keeps its texts, settings and sponsors. */
@Injectable({ providedIn: 'root' })
export class SaveJsonService {
  private readonly account = inject(UserAccountService);
  private readonly http = inject(HttpService);

  /**
   * Puts a file into the folder of the club with this address book. Text stays as it is unless the file is JSON: then with
   * what the file held `before`, only what was changed counts, since others may write it in the same moment. Answers
   * "error" when the server refused.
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

/** The server reads these signs once more than they were written. */
const plain = (text: string) => text.replaceAll('%', '&#37;').replaceAll('+', '&#43;');
