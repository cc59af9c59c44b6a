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
  protected readonly nextUpdate = Date.now() + HOUR_MS;
  protected readonly nextUpdateText = this.dates.toFormat(this.nextUpdate, 'HH:mm, cccc, dd MMM, yyyy');

  protected readonly games = signal<EventFixture[]>([]);
  private allContactLabels: readonly ContactLabel[] = [];
  protected readonly todayDate = computed(() => {
    const [first] = this.games();
    return first ? this.dates.toFormat(first.startDate, 'cccc, dd MMM, yyyy') : '';
  });
  /**
   * Whether a game is over. Some leagues send no notes about a game. Then the game is over as soon as it has a score.
   */
  private readonly isOver = (game: EventFixture) =>
    isCancelled(game) ||
    hasResult(game) ||
    isAbandoned(game) ||
    isCalledOff(game) ||
    (!game.notes && hasScore(game));
  protected readonly unfinishedGameGroups = computed(() =>
    groupByStart(this.games().filter((game) => !this.isOver(game))).map((block) =>
      block.map((game) => this.describeGame(game)),
    ),
  );
  protected readonly results = computed(() =>
    this.games()
      .filter(this.isOver)
      .map((game) => this.describeGame(game)),
  );

  override async loadData(): Promise<void> {
    this.allContactLabels = await waitForData(this.labels.allContactLabels, 'The teams');
    const today = this.dates.getLocal();
    const [start, end] = [+today.startOf('day'), +today.endOf('day')];
    this.games.set(await this.events.loadPublicEvents(start, end, ['Fixture'], []));
  }

  private describeGame(game: EventFixture) {
    const teams = calcEvContactLabels(game, this.allContactLabels);
    const ours = teams[0]?.name ?? this.club().title;
    const theirs = game.opponent || game.title;
    const [home, away] = game.homeFixture === 'Away' ? [theirs, ours] : [ours, theirs];
    const score = (side: 'HOME' | 'AWAY') => (hasScore(game) ? this.scores.formatResult(game, side) : '');
    const { text } = processStatus(game, this.club().sitesData?.setup?.liveGamesTeamSuffixes);
    const word = this.siteLanguage.translate.bind(this.siteLanguage);
    const time = game.matchTime > 0 ? this.dates.toFormat(game.matchTime, 'HH:mm') : '';
    const soon = time ? word('Starts at {time}', { time }) : word('time to be confirmed');
    const beforeTheEnd = hasStarted(game) ? word('Being played') : soon;
    const usual = this.isOver(game) ? word('Result') : beforeTheEnd;
    const line = isCancelled(game) ? word('Cancelled') : text || usual;
    return { id: game.eventFixtureId, home, away, homeScore: score('HOME'), awayScore: score('AWAY'), line };
  }
}
