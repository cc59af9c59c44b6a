import { inject, Injectable } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { ClubService } from '@app/session/data/club.service';
import { firstValueFrom } from 'rxjs';

/** The documents of the club's website. */
@Injectable({ providedIn: 'root' })
export class WebDocsService {
  private readonly clubs = inject(ClubService);
  private readonly http = inject(HttpService);

  /** Answers with the stored document, or false. */
  async uploadFile(
    file: File,
    name: string,
    folder = this.clubs.getCurrentClub().dravoVoucherId,
  ): Promise<{ id: number } | false> {
    const parts = new FormData();
    parts.append('customFileName', name);
    parts.append('directoryFromId', String(folder));
    parts.append('contentType', file.type);
    parts.append('file', file);
    try {
      return await firstValueFrom(this.http.postFile<{ id: number }>('/brivel/Websites/UploadFile', parts));
    } catch (error) {
      console.warn('The document was not uploaded', error);
      return false;
    }
  }
}
