import { HttpErrorResponse } from '@angular/common/http';
import { inject, Injectable } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { Environment } from '@common/environment';
import type { PublishFile } from '@common/wire/website';
import { firstValueFrom } from 'rxjs';

/** How long to wait for the sites server, in milliseconds. It may render several pages for one request. */
const BUILDS = 180_000;

export interface SiteTraffic {
  /** The number of visits by type of device. */
  types: { name: 'phone' | 'tablet' | 'computer'; count: number }[];
  /** From old to new. */
  days: { date: number; count: number }[];
}

/** Communicates with the sites server, which stores the published pages and shows them to visitors. */
@Injectable({ providedIn: 'root' })
export class SiteFilesService {
  private readonly account = inject(UserAccountService);
  private readonly clubs = inject(ClubService);
  private readonly http = inject(HttpService);
  private readonly socket = inject(WebsocketService);

  readonly T_SITES = Environment.clubSitesHost;

  /**
   * Sends rendered pages to the sites server. This only works in the server's own automated browser, which has a
   * special credential.
   */
  async sendData(files: PublishFile[]): Promise<void> {
    if (!this.account.isAutomatedBrowser) throw new Error('Nobody has asked for these files');
    const address = `${this.T_SITES}/${this.clubs.getCurrentClub().club}/files`;
    await firstValueFrom(this.http.postAnyRetType(address, files, this.account.getCurrentUser().userHash));
  }

  /** Creates the website's icon from a picture. Returns its address. */
  async generateFavicon(club: string, image: File): Promise<string> {
    const parts = new FormData();
    parts.append('file', image);
    const pass = await this.passFor(club);
    await firstValueFrom(this.http.postFile(`${this.T_SITES}/${club}/favicon`, parts, pass));
    return `${this.T_SITES}/favicons/${club}/favicon-48x48.png`;
  }

  /** The website's visits. The lists are empty if visits aren't counted. */
  async getTraffic(club: string): Promise<SiteTraffic> {
    try {
      const address = `${this.T_SITES}/${club}/_traffic`;
      return await firstValueFrom(this.http.get<SiteTraffic>(address, undefined, await this.passFor(club)));
    } catch (error) {
      if (error instanceof HttpErrorResponse && error.status === 404) return { types: [], days: [] };
      throw error;
    }
  }

  /** Whether the sites server is available. */
  async isAnswering(club: string): Promise<boolean> {
    return this.getTraffic(club).then(
      () => true,
      // The server refuses this to people who aren't webmasters, which also shows that it is available.
      (error: unknown) => error instanceof HttpErrorResponse && error.status === 403,
    );
  }

  /** Sends data to the sites server. Throws if this fails. */
  async post(club: string, name: string, record: object): Promise<string> {
    const pass = await this.passFor(club);
    const address = `${this.T_SITES}/${club}/${name}`;
    return firstValueFrom(this.http.postAnyRetType(address, record, pass, BUILDS));
  }

  /** Requests a temporary pass, because the person's own credential must not be sent to another server. */
  private async passFor(club: string): Promise<string> {
    const { sitePass } = await this.socket.request('sitePass', {}, { club });
    return sitePass;
  }
}
