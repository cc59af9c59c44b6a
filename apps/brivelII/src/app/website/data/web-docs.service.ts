import { inject, Service, signal } from '@angular/core';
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
@Service()
export class WebDocsService {
  private readonly account = inject(UserAccountService);
  private readonly clubs = inject(ClubService);
  private readonly http = inject(HttpService);
  private readonly toasts = inject(ToastService);
  private readonly socket = inject(WebsocketService);

  private readonly loadedDocuments = this.clubs.createClubState<SiteDocument[]>();
  /** For `app-loading-state`: undefined while the documents are loading, false if this failed. */
  readonly loadingState = signal<false | undefined>(undefined);

  /** All documents, with the latest first. Undefined until they are loaded. */
  getViewSiteDocs(): Observable<SiteDocument[] | undefined> {
    void this.load();
    return this.loadedDocuments;
  }

  /** Loads all documents of the club. Shows an error and returns false if this fails. */
  async load(): Promise<boolean> {
    const { club } = this.clubs.getCurrentClub();
    this.loadingState.set(undefined);
    const reply = await toastOnError(this.toasts, this.socket.request('findSiteDocs', {}));
    const hasSwitchedClubs = this.clubs.getCurrentClub().club !== club;
    if (hasSwitchedClubs) return !!reply;

    if (reply) {
      this.loadedDocuments.next(reply.siteDocs);
    } else if (!this.loadedDocuments.value) {
      this.loadingState.set(false);
    }
    return !!reply;
  }

  /** Uploads a file and returns the new document. Shows an error and returns false if this fails. */
  async uploadFile(
    file: File,
    name: string,
    folder = this.clubs.getCurrentClub().dravoVoucherId,
  ): Promise<SiteDocument | false> {
    const maxBytes = maxUploadMegabytes('document') * 1_000_000;
    if (file.size > maxBytes) {
      void this.toasts.presentToast('upload.tooLargeDocument', file.name);
      return false;
    }

    const { club } = this.clubs.getCurrentClub();
    const form = new FormData();
    form.append('customFileName', name);
    form.append('directoryFromId', String(folder));
    form.append('contentType', file.type);
    form.append('file', file);
    try {
      const { userHash } = this.account.getCurrentUser();
      const uploading = this.http.postFile<SiteDocument>('/brivel/Websites/UploadFile', form, userHash);
      const siteDocument = await firstValueFrom(uploading);
      if (!siteDocument.id) throw new Error('The server has not stored the document');

      const isSameClub = this.clubs.getCurrentClub().club === club;
      if (isSameClub) {
        this.addToLoadedDocuments(siteDocument);
      }
      return siteDocument;
    } catch (error) {
      console.warn('The document was not uploaded', error);
      void this.toasts.presentToast('website.documents.failed');
      return false;
    }
  }

  private addToLoadedDocuments(siteDocument: SiteDocument): void {
    const otherDocuments = this.loadedDocuments.value;
    if (otherDocuments) {
      this.loadedDocuments.next([siteDocument, ...otherDocuments]);
    } else {
      // The other documents aren't loaded yet. Load them all, so that the list doesn't contain only the new one.
      void this.load();
    }
  }

  /** Deletes a document. The server also removes it from the pages. */
  async deleteDoc({ id }: SiteDocument): Promise<boolean> {
    const isDeleted = await toastOnError(this.toasts, this.socket.request('deleteSiteDoc', { id }));
    if (!isDeleted) {
      // Another webmaster may have already deleted the document, so load the list again.
      void this.load();
      return false;
    }
    const otherDocuments = this.loadedDocuments.value?.filter((siteDocument) => siteDocument.id !== id);
    this.loadedDocuments.next(otherDocuments);
    return true;
  }
}
