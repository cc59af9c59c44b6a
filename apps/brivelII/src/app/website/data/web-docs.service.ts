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

/** Manages the documents of the club's website. */
@Injectable({ providedIn: 'root' })
export class WebDocsService {
  private readonly account = inject(UserAccountService);
  private readonly clubs = inject(ClubService);
  private readonly http = inject(HttpService);
  private readonly toasts = inject(ToastService);
  private readonly wss = inject(WebsocketService);

  private readonly held = this.clubs.createClubState<SiteDocument[]>();
  /** For `app-loading-state`: undefined while the documents are loading, false if this failed. */
  readonly missing = signal<false | undefined>(undefined);

  /** All documents, with the latest first. Undefined until they are loaded. */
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

  /** Uploads a file and returns the document. Returns false on failure; the person has seen an error then. */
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
      // If the other documents aren't loaded yet, load them all. Otherwise, the list would contain only the new one.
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

  /** Deletes a document. The server also removes it from the pages. */
  async deleteDoc({ id }: SiteDocument): Promise<boolean> {
    if (!(await toastOnError(this.toasts, this.wss.request('deleteSiteDoc', { id })))) {
      // Another webmaster may have already deleted it.
      void this.load();
      return false;
    }
    this.held.next(this.held.value?.filter((other) => other.id !== id));
    return true;
  }
}
