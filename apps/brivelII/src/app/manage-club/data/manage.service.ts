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

/** Data that several administration pages use. */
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

  /** The tool that is open beside the administration page. Empty if there is none. */
  getChildOpen(): Observable<string> {
    return this.childOpen;
  }

  setChildOpen(name: string): void {
    this.childOpen.next(name);
  }

  /**
   * News about the app for administrators, or about the clubs' websites if `sites` is set. If loading fails, the next
   * call tries again.
   */
  loadProductNews(sites = false): Observable<ProductNews[] | undefined> {
    const news = sites ? this.sitesProductNews : this.productNews;
    if (!news.value) {
      void this.loadNews(sites ? 'brivelSitesNews' : 'news', news);
    }
    return news;
  }

  /** The club's income, and the number of members who use the app. */
  loadClubOverview(club: Pick<ClubRecord, 'club' | 'dravoVoucherId'>): Observable<Loadable<ClubOverview>> {
    if (club.club && (!this.clubOverviewData.value || this.lastClub !== club.club)) {
      this.lastClub = club.club;
      this.clubOverviewData.next(undefined);
      void this.loadStoredOverview(club);
    }
    return this.clubOverviewData;
  }

  /** Lets the server count the figures again. If that fails, the old ones stay. */
  async loadNewData(): Promise<void> {
    const club = this.lastClub;
    try {
      const overview = await this.wss.request('clubOverview', {}, { club });
      // The person may have changed to another club, which must not show this club's income.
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

  /** Shows the last figures at once. If they aren't from today, they are then counted again. */
  private async loadStoredOverview({
    club,
    dravoVoucherId,
  }: Pick<ClubRecord, 'club' | 'dravoVoucherId'>): Promise<void> {
    const address = `/brivel/overview${this.generalUtils.getDirectoryFromId(dravoVoucherId)}/data.json`;
    const { userHash } = this.account.getCurrentUser();
    let overview: ClubOverview | undefined;
    try {
      overview = JSON.parse(await firstValueFrom(this.http.absoluteGetText(address, userHash)));
    } catch {
      // There are no stored figures, or they can't be read.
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
    // The time in the URL prevents an old copy from a cache.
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
