import { inject, Service, signal } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { ToastService } from '@app/platform/data/toast.service';
import { toMediaUrl } from '@app/platform/data/urls';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { ClubRecord } from '@common/wire/session';
import type { FoundImage } from '@common/wire/settings';
import { BehaviorSubject, catchError, filter, firstValueFrom, map, type Observable, of } from 'rxjs';

export type ImageKind = 'banner' | 'logo';

/**
 * Whether an image hasn't been uploaded yet. Such an image is stored as a data URL and not as the address of a file.
 */
export const isUnsavedImage = (image: string | undefined): image is string => !!image?.includes('base64');

/** Keeps a copy of the club's record, in which administrators can try out a new branding. */
@Service()
export class AppBrandingService {
  private readonly account = inject(UserAccountService);
  private readonly http = inject(HttpService);
  private readonly toasts = inject(ToastService);

  private readonly editedClub = new BehaviorSubject<ClubRecord | undefined>(undefined);
  /** The new logo without the white border, so that the border can be removed again. */
  readonly plainLogo = signal('');

  /**
   * Emits the copy of the club's record. With `startAgain`, the copy is created anew from the saved branding, and all
   * unsaved changes are lost.
   */
  getTempBranding(startAgain = false): Observable<ClubRecord> {
    if (startAgain) {
      this.plainLogo.set('');
      const club = structuredClone(this.account.clubService.getCurrentClub());
      // This is the path of the old logo on the device. It would be shown instead of a new logo.
      delete club.localGroupIcon;
      this.editedClub.next(club);
    }
    return this.editedClub.pipe(filter((club): club is ClubRecord => !!club?.club));
  }

  updateTempBranding(club: ClubRecord): void {
    this.editedClub.next(club);
  }

  /**
   * Uploads an image, and returns the club's record with the address of the image. If this fails, it shows an error
   * message and returns undefined.
   */
  async saveImages(image: string, kind: ImageKind, record: ClubRecord): Promise<ClubRecord | undefined> {
    const [, imageDataString = ''] = image.split('base64,');
    const fields = { club: record.club, kind, imageDataString };
    const saved = await firstValueFrom(this.sendRequest<{ image: string }>('SetImage', fields));
    if (!saved) {
      void this.toasts.presentToast('branding.imageNotSaved');
      return undefined;
    }
    if (kind === 'banner') return { ...record, bannerImage: saved.image };

    const branding = { ...record.branding, logo: saved.image };
    return { ...record, groupIcon: saved.image, branding };
  }

  /** Returns the colours of a website, or an empty list if it can't be loaded. */
  getPaletteFromWebsite(address: string): Observable<string[]> {
    return this.sendRequest<{ colours: string[] }>('SitePalette', { address }).pipe(
      map((site) => site?.colours ?? []),
    );
  }

  /** Searches the web for images. Returns false if the request fails. */
  async searchImages(kind: ImageKind, { club, title }: ClubRecord): Promise<FoundImage[] | false> {
    const fields = { club, kind, query: `${title} ${kind}` };
    const reply = await firstValueFrom(this.sendRequest<{ images: FoundImage[] }>('SearchImages', fields));
    if (!reply) return false;

    return reply.images.map(({ title, image }) => ({ title, image: toMediaUrl(image) }));
  }

  /** Sends a request. Returns undefined if the server refuses it or can't be reached. */
  private sendRequest<Answer>(name: string, fields: Record<string, string>): Observable<Answer | undefined> {
    const { userAccountId, userHash } = this.account.getCurrentUser();
    const address = `brivel/Voucher/${name}.do`;
    return this.http.brivelPostEscape(address, { ...fields, userAccountId, userHash }).pipe(
      map((answer) => JSON.parse(answer) as Answer),
      catchError(() => of(undefined)),
    );
  }
}
