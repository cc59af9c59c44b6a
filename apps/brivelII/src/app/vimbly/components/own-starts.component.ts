/*
 * Loads the user's last match, next match and team, and starts a graphic from the one that is
 * clicked. Loading waits for the member's address book ID and runs again if that ID changes. The
 * loader returns the matches in two forms: prepared fixtures for display, and the events they came
 * from, which are looked up by fixture ID on a click. All buttons share one task, so they are
 * disabled together while a graphic is being made.
 */
import { Component, inject, resource } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import { TranslatePipe } from '@ngx-translate/core';
import { GraphicFixturesService } from '../data/graphic-fixtures.service';
import { type GraphicSubject, VimblyService } from '../data/vimbly.service';
import { FixtureLineComponent } from './fixture-line.component';

/**
 * Suggests posts about the user's own matches and team. This is only shown if Vimbly runs as an app of its own. In the
 * club's app, people can start a post from the match or team itself.
 */
@Component({
  selector: 'app-own-starts',
  imports: [ionic, ContactLabelIconComponent, FixtureLineComponent, TranslatePipe],
  template: `
    @if (suggestions.hasValue()) {
      @if (suggestions.value().matches; as matches) {
        @if (matches.length) {
          <section>
            <h2 class="head">{{ 'Vimbly.home.yourMatches' | translate }}</h2>
            <ion-list>
              @for (match of matches; track match.eventFixtureId) {
                <ion-item
                  button
                  [disabled]="createGraphic.running()"
                  (click)="createGraphic.run({ event: suggestions.value().events.get(match.eventFixtureId) })"
                >
                  <app-fixture-line [match]="match" [showScore]="!!match.hasScore" />
                </ion-item>
              }
            </ion-list>
          </section>
        }
      }
      @if (suggestions.value().team; as team) {
        <section>
          <h2 class="head">{{ 'Vimbly.home.yourTeam' | translate }}</h2>
          <ion-list>
            <ion-item button [disabled]="createGraphic.running()" (click)="createGraphic.run({ team })">
              <app-contact-label-icon slot="start" [contactLabel]="team" />
              <ion-label class="clip">{{ team.name }}</ion-label>
            </ion-item>
          </ion-list>
        </section>
      }
    }
  `,
  styles: `
    :host {
      display: contents;
    }
    section {
      display: grid;
      gap: var(--space-3);
    }
  `,
})
export class OwnStartsComponent {
  private readonly fixtures = inject(GraphicFixturesService);
  private readonly vimbly = inject(VimblyService);
  /**
   * Undefined until the account service emits a member, which keeps the resource below idle.
   */
  private readonly member = toSignal(inject(UserAccountService).member);

  /** The user's last and next match, and their team. */
  protected readonly suggestions = resource({
    // Wait for the user's membership, which may load late.
    params: () => this.member()?.address?.addressBookId,
    // Doesn't run while `params` returns undefined. Until it has succeeded, `hasValue()` is false
    // and the template shows nothing.
    loader: async () => {
      // The three requests run side by side. If one of them fails, the whole resource fails, so
      // neither matches nor team are shown.
      const [lastMatch, nextMatch, team] = await Promise.all([
        this.fixtures.getOwnMatch(true),
        this.fixtures.getOwnMatch(false),
        this.fixtures.getOwnTeam(),
      ]);
      // Either match may be missing, for example before the first one of a season. The gaps have
      // to go before the IDs are read below.
      const events = [lastMatch, nextMatch].filter((event) => !!event);
      const { fixtures: matches } = await this.fixtures.prepareForGraphic(events);
      // The list displays prepared fixtures, but `createGraphic` needs the event itself. The key
      // must therefore be the same `eventFixtureId` that the template passes to `get`.
      const eventsById = new Map(events.map((event) => [event.eventFixtureId, event]));
      return { matches, events: eventsById, team };
    },
  });
  /**
   * Takes either an event or a team, depending on which row was clicked.
   */
  protected readonly createGraphic = new Task((about: GraphicSubject) => this.vimbly.makeGraphic(about));
}
