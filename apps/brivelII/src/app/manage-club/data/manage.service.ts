import { inject, Injectable } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { HttpService } from '@app/platform/data/http.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import type { Loadable } from '@common/loadable';
import type { ClubOverview, ProductNews } from '@common/wire/manage-club';
import type { ClubRecord } from '@common/wire/session';
import { BehaviorSubject, firstValueFrom, type Observable } from 'rxjs';

/** What the pages of the club's administration share. */
@Injectable({ providedIn: 'root' })
export class ManageService {
  private readonly account = inject(UserAccountService);
  private readonly dates = inject(DateTimeService);
  private readonly http = inject(HttpService);
  private readonly generalUtils = inject(GeneralUtilsService);
  private readonly wss = inject(WebsocketService);

  private readonly childOpen = new BehaviorSubject('');
  private readonly productNews = new BehaviorSubject<ProductNews[] | undefined>(undefined);
  private readonly sitesProductNews = new BehaviorSubject<ProductNews[] | undefined>(undefined);
  private readonly clubOverviewData = new BehaviorSubject<Loadable<ClubOverview>>(undefined);
  private lastClub = '';

  /** The tool that stands open beside the administration's first page; empty for none. */
  getChildOpen(): Observable<string> {
    return this.childOpen;
  }

  setChildOpen(name: string): void {
    this.childOpen.next(name);
  }

  /** For administrators, of the app or of the clubs' websites. What didn't come is asked for again the next time. */
  loadProductNews(sites = false): Observable<ProductNews[] | undefined> {
    const news = sites ? this.sitesProductNews : this.productNews;
    if (!news.value) {
      void this.loadNews(sites ? 'brivelSitesNews' : 'news', news);
    }
    return news;
  }

  /** What the club took in and who uses the app. */
  loadClubOverview(club: Pick<ClubRecord, 'club' | 'dravoVoucherId'>): Observable<Loadable<ClubOverview>> {
    if (club.club && (!this.clubOverviewData.value || this.lastClub !== club.club)) {
      this.lastClub = club.club;
      this.clubOverviewData.next(undefined);
      void this.loadPrepared(club);
    }
    return this.clubOverviewData;
  }

  /** Counts afresh. Without an answer the figures of before stay. */
  async loadNewData(): Promise<void> {
    const club = this.lastClub;
    try {
      const overview = await this.wss.request('clubOverview', {}, { club });
      // One club's income must never stand under the name of another.
      if (club === this.lastClub) {
        this.clubOverviewData.next(overview);
      }
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      console.warn('No overview of the club', error.message);
      if (club === this.lastClub && !this.clubOverviewData.value) {
        this.clubOverviewData.next(false);
      }
    }
  }

  /** The figures that were counted last are there at once. Those of another day are counted again meanwhile. */
  private async loadPrepared({
    club,
    dravoVoucherId,
  }: Pick<ClubRecord, 'club' | 'dravoVoucherId'>): Promise<void> {
    const address = `/brivel/overview${this.generalUtils.getDirectoryFromId(dravoVoucherId)}/data.json`;
    const { userHash } = this.account.getCurrentUser();
    let overview: ClubOverview | undefined;
    try {
      overview = JSON.parse(await firstValueFrom(this.http.absoluteGetText(address, userHash)));
    } catch {
      // There is none that can be read.
    }
    if (club !== this.lastClub) return;

    if (overview) {
      this.clubOverviewData.next(overview);
    }
    if (!overview || overview.cached < this.dates.fromMillis(Date.now()).startOf('day').toMillis()) {
      await this.loadNewData();
    }
  }

  private async loadNews(file: string, news: BehaviorSubject<ProductNews[] | undefined>): Promise<void> {
    // No cache may answer.
    const address = `/bweb/adminNews/${file}.json?dt=${Date.now()}`;
    try {
      const text = await firstValueFrom(this.http.absoluteGetText(address));
      if (text) {
        news.next(JSON.parse(text) as ProductNews[]);
      }
    } catch (error) {
      console.warn('No news of the product', error);
    }
  }
}
