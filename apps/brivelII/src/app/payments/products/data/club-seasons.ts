import { inject } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { SocketSubjectCacheService } from '@app/session/data/socket-subject-cache.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { ClubSeason, Product } from '@common/wire/payments/products';
import type { Method, Reply, Request } from '@common/wire/wire';
import { firstValueFrom, type Observable } from 'rxjs';
import { StripeService } from '../../checkout/data/stripe.service';
import { toldAs } from './told-as';

/** Several screens that ask within this time share an answer. */
export const SHARED = 3000;
/** For questions that many screens ask, and whose answer hardly changes. */
export const LONG = 60_000;
const SEASONS_HOLD = 10_000;

/** The club's years, and how everything about its money is asked. */
export abstract class ClubSeasons {
  protected readonly toasts = inject(ToastService);
  protected readonly wss = inject(WebsocketService);
  protected readonly bsms = inject(SocketSubjectCacheService);
  protected readonly clubs = inject(ClubService);
  protected readonly language = inject(LanguageService);
  private readonly stripe = inject(StripeService);

  private readonly seasons = this.clubs.hold<ClubSeason[]>();
  private readonly latest = this.clubs.hold<ClubSeason>();
  private readonly current = this.clubs.hold<ClubSeason | false>();
  /** By method: what was asked lately, as the shared answers are called. */
  private readonly asked = new Map<Method, Set<string | number>>();

  /** The season in which the club sells; false when it has none, undefined until somebody has asked for it. */
  readonly currentClubSeason: Observable<ClubSeason | false | undefined> = this.current;

  /** Also false after a failure, which the person is told of. */
  async getCurrentClubSeason(): Promise<ClubSeason | false> {
    if (this.current.value) return this.current.value;
    const { club } = this.clubs.getCurrentClub();
    const season = await this.getLatestClubSeason();
    // Nobody hears of another club's season, or that it has none.
    if (this.clubs.getCurrentClub().club === club) this.current.next(season);
    return season;
  }

  setCurrentSeason(season: ClubSeason): void {
    this.current.next(season);
  }

  /** After a look into another season. Whoever asks next goes on in the one that runs. */
  leaveSeason(): void {
    this.current.next(this.latest.value);
  }

  /** With `force` it is read again. */
  async getLatestClubSeason(force = false): Promise<ClubSeason | false> {
    if (!force && this.latest.value) return this.latest.value;
    const request = this.shared('latestClubSeason', {}, 'latest', force ? 0 : SHARED);
    const answer = await this.told(request, () => this.language.text(noSeason));
    if (answer) this.latest.next(answer.clubSeason);
    return (answer && answer.clubSeason) || false;
  }

  /** False after a failure, which the person is told of, and without a connection, unless an empty list will do. */
  async getAllClubSeasons({ remembered = false, emptyOffline = false, force = false } = {}): Promise<
    ClubSeason[] | false
  > {
    if (remembered && this.seasons.value?.length) return this.seasons.value;
    if (!(await this.isConnected())) return emptyOffline && [];
    const answer = await this.told(this.shared('getAllClubSeasons', {}, 'all', force ? 0 : SEASONS_HOLD));
    if (answer) this.seasons.next(answer.clubSeasons);
    return answer && answer.clubSeasons;
  }

  /** Makes a season, or changes it, and goes on with it. */
  async saveClubSeason(season: ClubSeason): Promise<ClubSeason | false> {
    const { clubSeasonId, title, description = '', live } = season;
    const fields = {
      ...{ clubSeasonId, description, live },
      ...{ startDate: season.startTimestamp, endDate: season.endTimestamp },
    };
    const request =
      clubSeasonId > 0
        ? this.wss.request('editClubSeason', { ...fields, title })
        : this.wss.request('createClubSeason', fields);
    const answer = await this.told(request, () => this.language.text(noSeason));
    if (!answer) return false;
    const saved = answer.clubSeason;
    const others = this.seasons.value?.filter((other) => other.clubSeasonId !== saved.clubSeasonId);
    if (others) this.seasons.next([...others, saved]);
    this.latest.next(undefined);
    this.forget('latestClubSeason');
    this.setCurrentSeason(saved);
    void this.getAllClubSeasons({ force: true });
    return saved;
  }

  /** Ends a season, and with `copy` sells the same in the next. Answers with what that has under the same title. */
  async archiveSeason(
    oldClubSeasonId: number,
    clubSeasonId: number,
    copy: boolean,
  ): Promise<Product[] | false> {
    const request = this.wss.request('archiveSeason', { oldClubSeasonId, clubSeasonId, copy });
    const answer = await this.told(request);
    if (!answer) return false;
    for (const held of [this.seasons, this.latest, this.current]) held.next(undefined);
    this.forget('latestClubSeason', 'getAllClubSeasons');
    this.productsChanged();
    return answer.skippedProducts;
  }

  async copyProducts(oldClubSeasonId: number, clubSeasonId: number): Promise<Product[] | false> {
    const request = this.wss.request('copySeasonProducts', { oldClubSeasonId, clubSeasonId });
    const answer = await this.told(request);
    if (answer) this.productsChanged();
    return answer && answer.skippedProducts;
  }

  /** Whoever asks next gets what the club sells now. */
  protected productsChanged(): void {
    this.forget('getStripeClubProducts', 'stripeProduct', 'getSeasonRequiredProducts');
  }

  /** Real cards are charged. */
  protected get livemode(): boolean {
    return this.stripe.checkLiveMode();
  }

  /** Without a word to the person. */
  protected isConnected(): Promise<boolean> {
    return firstValueFrom(this.wss.superConnectCheck());
  }

  protected told<T>(answer: Promise<T>, words?: (message: string) => string): Promise<T | false> {
    return toldAs(this.toasts, answer, words);
  }

  /** What failed, and then why. */
  protected readonly after = (key: string) => (message: string) => `${this.language.text(key)}: ${message}`;

  /** Asks the server, unless somebody did so a moment ago. */
  protected shared<M extends Method>(
    method: M,
    fields: Request<M>,
    key: string | number,
    window: number,
  ): Promise<Reply<M>> {
    this.asked.set(method, (this.asked.get(method) ?? new Set()).add(key));
    return this.bsms.request(method, fields, key, window);
  }

  protected forget(...methods: Method[]): void {
    for (const method of methods) {
      for (const key of this.asked.get(method) ?? []) this.bsms.getSubject(method, key).lastStart = 0;
      this.asked.delete(method);
    }
  }
}

const noSeason = 'socketErrors.errorGettingLatestClubSeason';
