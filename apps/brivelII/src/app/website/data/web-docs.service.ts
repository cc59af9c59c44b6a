import { inject, Injectable, signal } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { maxUploadMegabytes } from '@common/uploads';
import type { SiteDocument } from '@common/wire/website';
import { firstValueFrom, type Observable } from 'rxjs';

/** The documents of the club's website. */
@Injectable({ providedIn: 'root' })
export class WebDocsService {
  private readonly account = inject(UserAccountService);
  private readonly clubs = inject(ClubService);
  private readonly http = inject(HttpService);
  private readonly toasts = inject(ToastService);
  private readonly wss = inject(WebsocketService);

  private readonly held = this.clubs.createClubState<SiteDocument[]>();
  /** What `app-loading-state` says while there is nothing to show: false once they could not be had. */
  readonly missing = signal<false | undefined>(undefined);

  /** All of them, the newest first; undefined until they are known. */
  getViewSiteDocs(): Observable<SiteDocument[] | undefined> {
    void this.load();
    return this.held;
  }

  async load(): Promise<boolean> {
    const { club } = this.clubs.getCurrentClub();
    this.missing.set(undefined);
    const answer = await toastOnError(this.toasts, this.wss.request('findSiteDocs', {}));
    if (this.clubs.getCurrentClub().club !== club) return !!answer;

    if (answer) {
      this.held.next(answer.siteDocs);
    } else if (!this.held.value) {
      this.missing.set(false);
    }
    return !!answer;
  }

  /** Answers with the stored document, or false, which the person is told. */
  async uploadFile(
    file: File,
    name: string,
    folder = this.clubs.getCurrentClub().dravoVoucherId,
  ): Promise<SiteDocument | false> {
    if (file.size > maxUploadMegabytes('document') * 1_000_000) {
      void this.toasts.presentToast('upload.tooLargeDocument', file.name);
      return false;
    }

    const { club } = this.clubs.getCurrentClub();
    const parts = new FormData();
    parts.append('customFileName', name);
    parts.append('directoryFromId', String(folder));
    parts.append('contentType', file.type);
    parts.append('file', file);
    try {
      const { userHash } = this.account.getCurrentUser();
      const stored = await firstValueFrom(
        this.http.postFile<SiteDocument>('/brivel/Websites/UploadFile', parts, userHash),
      );
      if (!stored.id) throw new Error('The server kept no document');
      if (this.clubs.getCurrentClub().club !== club) return stored;
      // One is not all: while the others aren't known, they are asked for again.
      if (this.held.value) {
        this.held.next([stored, ...this.held.value]);
      } else {
        void this.load();
      }
      return stored;
    } catch (error) {
      console.warn('The document was not uploaded', error);
      void this.toasts.presentToast('website.documents.failed');
      return false;
    }
  }

  /** The server takes it from the pages that show it, too. */
  async deleteDoc({ id }: SiteDocument): Promise<boolean> {
    if (!(await toastOnError(this.toasts, this.wss.request('deleteSiteDoc', { id })))) {
      // Another webmaster may have deleted it before.
      void this.load();
      return false;
    }
    this.held.next(this.held.value?.filter((other) => other.id !== id));
    return true;
  }
}
