import { HttpErrorResponse } from '@angular/common/http';
import { inject, Injectable } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { Environment } from '@common/environment';
import type { PublishFile } from '@common/wire/website';
import { firstValueFrom } from 'rxjs';

/** The sites server draws several pages for one request. On a busy day that takes a while. */
const BUILDS = 180_000;

export interface SiteTraffic {
  /** By the device of the visitor. */
  types: { name: 'phone' | 'tablet' | 'computer'; count: number }[];
  /** The oldest first. */
  days: { date: number; count: number }[];
}

/** The sites server, which keeps what clubs publish and shows it to the world. */
@Injectable({ providedIn: 'root' })
export class SiteFilesService {
  private readonly account = inject(UserAccountService);
  private readonly clubs = inject(ClubService);
  private readonly http = inject(HttpService);
  private readonly socket = inject(WebsocketService);

  readonly T_SITES = Environment.clubSitesHost;

  /** Only a session that the sites server opened can do this: its credential is for that, and no person's own. */
  async sendData(files: PublishFile[]): Promise<void> {
    if (!this.account.isAutomatedBrowser) throw new Error('Nobody has asked for these files');
    const address = `${this.T_SITES}/${this.clubs.getCurrentClub().club}/files`;
    await firstValueFrom(this.http.postAnyRetType(address, files, this.account.getCurrentUser().userHash));
  }

  /** Makes the site's icon of a picture. Answers with the icon's address. */
  async generateFavicon(club: string, image: File): Promise<string> {
    const parts = new FormData();
    parts.append('file', image);
    const pass = await this.passFor(club);
    await firstValueFrom(this.http.postFile(`${this.T_SITES}/${club}/favicon`, parts, pass));
    return `${this.T_SITES}/favicons/${club}/favicon-48x48.png`;
  }

  /** Who has visited the club's site. Empty lists when nobody counts. */
  async getTraffic(club: string): Promise<SiteTraffic> {
    try {
      const address = `${this.T_SITES}/${club}/_traffic`;
      return await firstValueFrom(this.http.get<SiteTraffic>(address, undefined, await this.passFor(club)));
    } catch (error) {
      if (error instanceof HttpErrorResponse && error.status === 404) return { types: [], days: [] };
      throw error;
    }
  }

  /** Whether the sites server is there at all. */
  async isAnswering(club: string): Promise<boolean> {
    return this.getTraffic(club).then(
      () => true,
      // It says no to who isn't a webmaster.
      (error: unknown) => error instanceof HttpErrorResponse && error.status === 403,
    );
  }

  /** Fails when the sites server doesn't do it. */
  async post(club: string, name: string, record: object): Promise<string> {
    const pass = await this.passFor(club);
    const address = `${this.T_SITES}/${club}/${name}`;
    return firstValueFrom(this.http.postAnyRetType(address, record, pass, BUILDS));
  }

  /** The sites server is another host, which the person's own credential doesn't go to. */
  private async passFor(club: string): Promise<string> {
    const { sitePass } = await this.socket.request('sitePass', {}, { club });
    return sitePass;
  }
}
