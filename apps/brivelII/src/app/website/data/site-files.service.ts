import { HttpErrorResponse } from '@angular/common/http';
import { inject, Service } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { Environment } from '@common/environment';
import type { PublishFile } from '@common/wire/website';
import { firstValueFrom } from 'rxjs';

/** How long to wait for the sites server, in milliseconds. It may render several pages for one request. */
const BUILD_TIMEOUT_MS = 180_000;

export interface SiteTraffic {
  /** The number of visits by type of device. */
  types: { name: 'phone' | 'tablet' | 'computer'; count: number }[];
  /** The visits of each day, from the oldest to the latest. */
  days: { date: number; count: number }[];
}

/** Communicates with the sites server, which stores the published pages and shows them to visitors. */
@Service()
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
    const { userHash } = this.account.getCurrentUser();
    await firstValueFrom(this.http.postAnyRetType(address, files, userHash));
  }

  /** Creates the website's icon from a picture. Returns its address. */
  async generateFavicon(club: string, image: File): Promise<string> {
    const parts = new FormData();
    parts.append('file', image);
    const pass = await this.requestSitePass(club);
    await firstValueFrom(this.http.postFile(`${this.T_SITES}/${club}/favicon`, parts, pass));
    return `${this.T_SITES}/favicons/${club}/favicon-48x48.png`;
  }

  /** Loads the number of visits to the website. The lists are empty if visits aren't counted. */
  async getTraffic(club: string): Promise<SiteTraffic> {
    try {
      const address = `${this.T_SITES}/${club}/_traffic`;
      const pass = await this.requestSitePass(club);
      return await firstValueFrom(this.http.get<SiteTraffic>(address, undefined, pass));
    } catch (error) {
      const isNotCounted = error instanceof HttpErrorResponse && error.status === 404;
      if (isNotCounted) return { types: [], days: [] };
      throw error;
    }
  }

  async isServerAvailable(club: string): Promise<boolean> {
    try {
      await this.getTraffic(club);
      return true;
    } catch (error) {
      // The server has replied that the person isn't a webmaster, so it is available.
      return error instanceof HttpErrorResponse && error.status === 403;
    }
  }

  /** Sends data to the sites server. Throws if this fails. */
  async post(club: string, name: string, record: object): Promise<string> {
    const pass = await this.requestSitePass(club);
    const address = `${this.T_SITES}/${club}/${name}`;
    return firstValueFrom(this.http.postAnyRetType(address, record, pass, BUILD_TIMEOUT_MS));
  }

  /** Requests a temporary pass, because the person's own credential must not be sent to another server. */
  private async requestSitePass(club: string): Promise<string> {
    const { sitePass } = await this.socket.request('sitePass', {}, { club });
    return sitePass;
  }
}
