/*
 * Shows the club's fixtures of the current day in two parts: games that are still to finish,
 * grouped by their start, and games that are over. loadData stores the teams and then today's
 * fixtures, and both lists are computed from that one signal of fixtures. `isOver` divides the
 * games between the lists, and describeGame turns a game into the names, scores and status line
 * that the template prints. The page also states when it will refresh, which is an hour after the
 * component was created.
 */
import { Component, computed, inject, signal } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { SimpleScoreService } from '@app/shared/data/simple-score.service';
import { calcEvContactLabels, isCancelled } from '@common/events';
import { hasScore } from '@common/scores';
import { HOUR_MS } from '@common/time';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import { groupByStart, hasResult, hasStarted, isAbandoned, isCalledOff, processStatus } from '../live-status';
import { waitForData } from '../loaded';
import { SitePageComponent } from '../site-component';
import { SiteEventsService } from '../site-events.service';
import { SiteFrameComponent } from '../site-frame.component';
import { SiteLanguageService } from '../site-language.service';
import { SiteWordPipe } from '../site-word.pipe';
import { include } from '../template-tags';

/** Today's games with their current scores. The sites server regularly renders this page again. */
@Component({
  selector: 'app-live-games',
  imports: [SiteFrameComponent, SiteWordPipe],
  template: `
    <app-site-frame [header]="header" [pageClass]="club().club">
      <section class="liveGames" id="content">
        <section class="block-news bg-white">
          <div class="container">
            <div class="block-caption">
              <span><span class="dot live"></span> {{ 'All live games' | siteWord }} </span>
              <div class="theDay">{{ todayDate() }}</div>
            </div>
          </div>
        </section>
        <section class="block-games bg-white">
          <div class="container">
            @for (block of unfinishedGameGroups(); track $index) {
              <div class="fixtures fixtureBlock">
                @for (game of block; track game.id) {
                  <div class="game">
                    <p>
                      <strong>{{ game.home }}</strong> <b>{{ game.homeScore }}</b>
                    </p>
                    <p>
                      <strong>{{ game.away }}</strong> <b>{{ game.awayScore }}</b>
                    </p>
                    <p class="soft">{{ game.line }}</p>
                  </div>
                }
              </div>
            }
            <div class="results fixtureBlock">
              @for (game of results(); track game.id) {
                <div class="game">
                  <p>
                    <strong>{{ game.home }}</strong> <b>{{ game.homeScore }}</b>
                  </p>
                  <p>
                    <strong>{{ game.away }}</strong> <b>{{ game.awayScore }}</b>
                  </p>
                  <p>
                    <strong>{{ game.line }}</strong>
                  </p>
                </div>
              }
            </div>
            @if (!games().length) {
              <p class="empty">
                <b>{{ 'No games today' | siteWord }}</b>{{ 'Come back on the next match day.' | siteWord }}
              </p>
            }
            <div class="refreshDue" [attr.refresh]="nextUpdate" [attr.shortCode]="club().club">
              {{ 'Page will refresh at: {time}' | siteWord: { time: nextUpdateText } }}
            </div>
          </div>
        </section>
      </section>
    </app-site-frame>
  `,
})
export class LiveGamesComponent extends SitePageComponent {
  private readonly dates = inject(DateTimeService);
  private readonly events = inject(SiteEventsService);
  private readonly labels = inject(ContactLabelService);
  private readonly siteLanguage = inject(SiteLanguageService);
  private readonly scores = inject(SimpleScoreService);

  readonly bodyClass = 'live-games-page';
  protected readonly header = include('home-header');
  /**
   * Set once, when the component is created. A page created at 14:05 announces 15:05, no matter
   * how long its data takes to load.
   */
  protected readonly nextUpdate = Date.now() + HOUR_MS;
  /**
   * Field initialisers run from top to bottom, so `dates` and `nextUpdate` have to stay above this
   * line.
   */
  protected readonly nextUpdateText = this.dates.toFormat(this.nextUpdate, 'HH:mm, cccc, dd MMM, yyyy');

  protected readonly games = signal<EventFixture[]>([]);
  /**
   * This isn't a signal, so the computed lists don't notice when it changes. It has to be filled
   * before `games` is set, or the lists could keep names that were worked out without the teams.
   */
  private allContactLabels: readonly ContactLabel[] = [];
  protected readonly todayDate = computed(() => {
    const [first] = this.games();
    return first ? this.dates.toFormat(first.startDate, 'cccc, dd MMM, yyyy') : '';
  });
  /** Whether a game is over. Without notes from the league, it is over as soon as it has a score. */
  private readonly isOver = (game: EventFixture): boolean => {
    // These games count as over even without a score, so they are listed with the results.
    const wasNotFinished = isCancelled(game) || isCalledOff(game) || isAbandoned(game);
    // A score alone doesn't end a game that has notes. At 1–0 with notes, the game stays among the
    // unfinished ones until one of the other checks applies.
    const hasScoreWithoutNotes = !game.notes && hasScore(game);
    return wasNotFinished || hasResult(game) || hasScoreWithoutNotes;
  };
  /**
   * Takes exactly the games that `results` leaves out, so a game appears in one of the two lists
   * and never in both.
   */
  protected readonly unfinishedGameGroups = computed(() => {
    const unfinishedGames = this.games().filter((game) => !this.isOver(game));
    return groupByStart(unfinishedGames).map((games) => games.map((game) => this.describeGame(game)));
  });
  protected readonly results = computed(() =>
    this.games()
      .filter(this.isOver)
      .map((game) => this.describeGame(game)),
  );

  override async loadData(): Promise<void> {
    this.allContactLabels = await waitForData(this.labels.allContactLabels, 'The teams');
    const today = this.dates.getLocal();
    // The plus sign turns the date into a number of milliseconds.
    const startOfDay = +today.startOf('day');
    const endOfDay = +today.endOf('day');
    this.games.set(await this.events.loadPublicEvents(startOfDay, endOfDay, ['Fixture'], []));
  }

  private describeGame(game: EventFixture) {
    // If a game has several teams, the first one gives the name. A game without a team is shown
    // under the club's title.
    const [team] = calcEvContactLabels(game, this.allContactLabels);
    const ownName = team?.name ?? this.club().title;
    const opponentName = game.opponent || game.title;
    // A game counts as a home game unless it is marked "Away". For the team "Under 12" against
    // "Rovers", "Away" puts Rovers first and Under 12 second. The scores aren't swapped here,
    // because formatResult is asked for the "HOME" and "AWAY" sides directly.
    const isAway = game.homeFixture === 'Away';
    return {
      id: game.eventFixtureId,
      home: isAway ? opponentName : ownName,
      away: isAway ? ownName : opponentName,
      homeScore: hasScore(game) ? this.scores.formatResult(game, 'HOME') : '',
      awayScore: hasScore(game) ? this.scores.formatResult(game, 'AWAY') : '',
      line: this.statusOf(game),
    };
  }

  /** The status that the league has sent, or else a general one, such as "Starts at 14:00". */
  private statusOf(game: EventFixture): string {
    // The order of the checks matters. A cancelled game also counts as over, so without this check
    // it could be labelled "Result".
    if (isCancelled(game)) return this.siteLanguage.translate('Cancelled');

    const { text } = processStatus(game, this.club().sitesData?.setup?.liveGamesTeamSuffixes);
    if (text) return text;
    // Comes before the check for a started game, because a game that is over may have started too
    // and would then be shown as "Being played".
    if (this.isOver(game)) return this.siteLanguage.translate('Result');
    if (hasStarted(game)) return this.siteLanguage.translate('Being played');

    // Without this check, a match time of 0 would be formatted as if it were a real time.
    const hasTime = game.matchTime > 0;
    if (!hasTime) return this.siteLanguage.translate('time to be confirmed');
    const time = this.dates.toFormat(game.matchTime, 'HH:mm');
    return this.siteLanguage.translate('Starts at {time}', { time });
  }
}
