import { inject, Injectable, signal } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { ToastService } from '@app/platform/data/toast.service';
import { toMediaUrl } from '@app/platform/data/urls';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { ClubRecord } from '@common/wire/session';
import type { FoundImage } from '@common/wire/settings';
import { BehaviorSubject, catchError, filter, firstValueFrom, map, type Observable, of } from 'rxjs';

export type ImageKind = 'banner' | 'logo';

/** A picture that is chosen but not saved stands in the club's record as it is. */
export const isUnsaved = (image: string | undefined): image is string => !!image?.includes('base64');

/** Holds the copy of the club's record on which its looks are tried out. */
@Injectable({ providedIn: 'root' })
export class AppBrandingService {
  private readonly account = inject(UserAccountService);
  private readonly http = inject(HttpService);
  private readonly toasts = inject(ToastService);

  private readonly temporary = new BehaviorSubject<ClubRecord | undefined>(undefined);
  /** A new logo as it was before it got a white border. */
  readonly plainLogo = signal('');

  /** With `fresh` it begins anew, as the club looks now. */
  getTempBranding(fresh = false): Observable<ClubRecord> {
    if (fresh) {
      this.plainLogo.set('');
      const club = structuredClone(this.account.clubService.getCurrentClub());
      // The device's copy of the old logo would be shown instead of a new one.
      delete club.localGroupIcon;
      this.temporary.next(club);
    }
    return this.temporary.pipe(filter((club): club is ClubRecord => !!club?.club));
  }

  updateTempBranding(club: ClubRecord): void {
    this.temporary.next(club);
  }

  /** Answers the record with the picture's address in it, or nothing, which the person was told. */
  async saveImages(image: string, kind: ImageKind, record: ClubRecord): Promise<ClubRecord | undefined> {
    const [, imageDataString = ''] = image.split('base64,');
    const { club } = record;
    const saved = await firstValueFrom(
      this.ask<{ image: string }>('SetImage', { club, kind, imageDataString }),
    );
    if (!saved) {
      void this.toasts.presentToast('branding.imageNotSaved');
      return undefined;
    }
    return kind === 'banner'
      ? { ...record, bannerImage: saved.image }
      : { ...record, groupIcon: saved.image, branding: { ...record.branding, logo: saved.image } };
  }

  /** Empty when the website can't be read. */
  getPaletteFromWebsite(address: string): Observable<string[]> {
    return this.ask<{ colours: string[] }>('SitePalette', { address }).pipe(
      map((site) => site?.colours ?? []),
    );
  }

  /** False when nobody could look. */
  async searchImages(kind: ImageKind, { club, title }: ClubRecord): Promise<FoundImage[] | false> {
    const fields = { club, kind, query: `${title} ${kind}` };
    const found = await firstValueFrom(this.ask<{ images: FoundImage[] }>('SearchImages', fields));
    return !!found && found.images.map(({ title, image }) => ({ title, image: toMediaUrl(image) }));
  }

  /** Nothing when the server refuses or can't be reached. */
  private ask<Answer>(name: string, fields: Record<string, string>): Observable<Answer | undefined> {
    const { userAccountId, userHash } = this.account.getCurrentUser();
    const address = `brivel/Voucher/${name}.do`;
    return this.http.brivelPostEscape(address, { ...fields, userAccountId, userHash }).pipe(
      map((answer) => JSON.parse(answer) as Answer),
      catchError(() => of(undefined)),
    );
  }
}
