import { inject, Service } from '@angular/core';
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
@Service()
export class ManageService {
  private readonly account = inject(UserAccountService);
  private readonly dates = inject(DateTimeService);
  private readonly http = inject(HttpService);
  private readonly generalUtils = inject(GeneralUtilsService);
  private readonly socket = inject(WebsocketService);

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
    const fileName = sites ? 'brivelSitesNews' : 'news';
    if (!news.value) {
      void this.loadNews(fileName, news);
    }
    return news;
  }

  /** The club's income, and the number of members who use the app. */
  loadClubOverview(club: Pick<ClubRecord, 'club' | 'dravoVoucherId'>): Observable<Loadable<ClubOverview>> {
    const isOtherClub = this.lastClub !== club.club;
    const needsLoading = isOtherClub || !this.clubOverviewData.value;
    if (club.club && needsLoading) {
      this.lastClub = club.club;
      this.clubOverviewData.next(undefined);
      void this.loadStoredOverview(club);
    }
    return this.clubOverviewData;
  }

  /** Lets the server calculate the figures again. If that fails, the old figures stay. */
  async loadNewData(): Promise<void> {
    const club = this.lastClub;
    // The person may change to another club meanwhile, which must not show this club's income.
    const isStillCurrent = () => club === this.lastClub;
    try {
      const overview = await this.socket.request('clubOverview', {}, { club });
      if (isStillCurrent()) {
        this.clubOverviewData.next(overview);
      }
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      console.warn('No overview of the club', error.message);
      const hasOldFigures = !!this.clubOverviewData.value;
      if (isStillCurrent() && !hasOldFigures) {
        this.clubOverviewData.next(false);
      }
    }
  }

  /** Shows the stored figures at once. If they aren't from today, the server then calculates them again. */
  private async loadStoredOverview({
    club,
    dravoVoucherId,
  }: Pick<ClubRecord, 'club' | 'dravoVoucherId'>): Promise<void> {
    const folder = this.generalUtils.getDirectoryFromId(dravoVoucherId);
    const { userHash } = this.account.getCurrentUser();
    let overview: ClubOverview | undefined;
    try {
      const json = await firstValueFrom(
        this.http.absoluteGetText(`/brivel/overview${folder}/data.json`, userHash),
      );
      overview = JSON.parse(json);
    } catch {
      // There are no stored figures, or they can't be read.
    }
    const hasChangedClub = club !== this.lastClub;
    if (hasChangedClub) return;

    if (overview) {
      this.clubOverviewData.next(overview);
    }
    const startOfToday = this.dates.fromMillis(Date.now()).startOf('day').toMillis();
    const isFromToday = !!overview && overview.cached >= startOfToday;
    if (!isFromToday) {
      await this.loadNewData();
    }
  }

  private async loadNews(fileName: string, news: BehaviorSubject<ProductNews[] | undefined>): Promise<void> {
    // The time in the URL prevents an old copy from a cache.
    const url = `/bweb/adminNews/${fileName}.json?dt=${Date.now()}`;
    try {
      const json = await firstValueFrom(this.http.absoluteGetText(url));
      if (json) {
        news.next(JSON.parse(json) as ProductNews[]);
      }
    } catch (error) {
      console.warn('No news of the product', error);
    }
  }
}
