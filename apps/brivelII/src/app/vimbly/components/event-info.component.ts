import { Component, computed, inject } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { CRICKET, hasScore } from '@common/scores';
import type { EventFixture, MatchStatistic } from '@common/wire/events';
import type { NameFormat } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { EventModificationsService } from '../data/event-modifications.service';
import { GraphicFixturesService } from '../data/graphic-fixtures.service';
import { tallSheet } from '../data/looks';
import { NewPostService } from '../data/new-post.service';
import { isGoal } from '../data/render-modifications.service';
import { VimblySectionScreen } from '../data/sections';
import { VimblyPlayerVisService } from '../data/vimbly-player-vis.service';
import { fixtureForm, selectEvent } from '../vimbly.screens';
import { FixtureLineComponent } from './fixture-line.component';
import { NameFormatComponent } from './name-format.component';
import { SectionFrameComponent } from './section-frame.component';

const isNamed = (done: MatchStatistic) => isGoal(done) && !!done.userAccountId;

/** The match that a post is about. */
@Component({
  selector: 'app-event-info',
  imports: [ionic, FixtureLineComponent, NameFormatComponent, SectionFrameComponent, TranslatePipe],
  template: `
    <app-section-frame [screen]="this" heading="event-info" [disabled]="!match()">
      @if (match(); as match) {
        <div class="card">
          <app-fixture-line [match]="match" [showScore]="showScore()" />
          <div class="own">
            <ion-button fill="outline" size="small" (click)="edit()">
              <ion-icon slot="start" name="create-outline" />
              {{ 'Vimbly.builder.components.media.edit' | translate }}
            </ion-button>
            <ion-button fill="outline" size="small" [disabled]="addEvent.running()" (click)="addEvent.run()">
              <ion-icon slot="start" name="swap-horizontal" />
              {{ 'Vimbly.builder.components.media.changeMedia' | translate }}
            </ion-button>
            <ion-button
              class="remove"
              fill="clear"
              color="danger"
              [attr.aria-label]="'Vimbly.builder.components.eventInfo.remove' | translate"
              (click)="remove()"
            >
              <ion-icon slot="icon-only" name="trash-outline" />
            </ion-button>
          </div>
        </div>
        @if (hasScorers()) {
          <h3 class="head">{{ 'Vimbly.builder.components.eventInfo.scorers' | translate }}</h3>
          <app-name-format [settings]="data()" (changed)="update($event)" />
        }
        <ion-list>
          <ion-item>
            <ion-toggle [checked]="!!data().wrapTeamName" (ionChange)="wrap($event.detail.checked)">
              {{ 'Vimbly.builder.components.eventInfo.wrapTeamName' | translate }}
              <p class="soft">{{ 'Vimbly.builder.components.eventInfo.wrapExplained' | translate }}</p>
            </ion-toggle>
          </ion-item>
        </ion-list>
      } @else {
        <div class="card none">
          <ion-icon name="shirt-outline" />
          <p>{{ 'Vimbly.builder.components.eventInfo.noEvent' | translate }}</p>
          <ion-button [disabled]="addEvent.running()" (click)="addEvent.run()">
            @if (addEvent.running()) {
              <ion-spinner slot="start" />
            } @else {
              <ion-icon slot="start" name="add-outline" />
            }
            {{ 'Vimbly.builder.components.eventInfo.addEvent' | translate }}
          </ion-button>
        </div>
      }
    </app-section-frame>
  `,
  styleUrl: './sections.css',
  styles: `
    .own {
      display: flex;
      gap: var(--space-2);
    }
    .own > * {
      flex: 1;
      margin: 0;
    }
    .own > .remove {
      flex: none;
    }
  `,
})
export class EventInfoComponent extends VimblySectionScreen<'EventInfo'> {
  private readonly account = inject(UserAccountService);
  private readonly fixtures = inject(GraphicFixturesService);
  private readonly matches = inject(EventModificationsService);
  private readonly modals = inject(ModalService);
  private readonly newPosts = inject(NewPostService);
  private readonly player = inject(VimblyPlayerVisService);

  protected readonly match = computed(() => this.data().modifications);
  private readonly isCricket = computed(() => this.currentClub().sportCodeId === CRICKET);
  protected readonly showScore = computed(() => {
    const match = this.match();
    return !!match && hasScore(match) && !this.isCricket();
  });
  protected readonly hasScorers = computed(
    () => this.post().type === 'result' && !this.isCricket() && !!this.match()?.statistics?.some(isNamed),
  );

  /** Offers matches that were played for a result, and else those to come. */
  protected readonly addEvent = new Task(async () => {
    const pastEvents = this.post().type === 'result';
    const found = await this.fixtures.around(pastEvents);
    if (!found) return;
    const clubEvents = pastEvents ? [...found.fixtures].reverse() : found.fixtures;
    const answer = await this.player.whileHidden(() =>
      this.modals.open(selectEvent, { clubEvents, pastEvents }, tallSheet),
    );
    if (answer && 'create' in answer) await this.create();
    else if (answer) await this.turnTo(answer.eventFixture);
  });

  constructor() {
    super();
  }

  protected wrap(wrapTeamName: boolean): void {
    if (wrapTeamName !== !!this.data().wrapTeamName) this.update({ wrapTeamName });
  }

  protected setNameFormat(nameFormat: NameFormat): void {
    this.update({ nameFormat });
  }

  protected remove(): void {
    this.update({ eventFixtureId: undefined, eventFixture: undefined, modifications: undefined });
  }

  /** Changes what the graphic says; the calendar keeps the match as it is. */
  protected async edit(): Promise<void> {
    const { eventFixture, modifications } = this.data();
    if (!modifications) return;
    const shown = { ...eventFixture, ...modifications, eventType: 'Fixture' as const };
    const answer = await this.openForm(shown, true);
    if (answer?.modifications) this.update({ modifications: answer.modifications });
  }

  private async create(): Promise<void> {
    const answer = await this.openForm({ eventFixtureId: -1, eventType: 'Fixture' }, false);
    if (answer?.eventFixture) await this.turnTo(answer.eventFixture);
  }

  private async turnTo(event: EventFixture): Promise<void> {
    const { eventFixtureId: before } = this.data();
    this.update(await this.matches.chosen(event));
    if (before === event.eventFixtureId) return;
    const coming = await this.newPosts.comingWith(event, this.post(), before);
    if (this.data().eventFixtureId !== event.eventFixtureId) return;
    if (coming.Media) this.postUpdater().change('Media', coming.Media);
    if (coming.Players) this.postUpdater().change('Players', coming.Players);
  }

  private openForm(eventFixture: Partial<EventFixture>, modify: boolean) {
    const inputs = {
      ...{ eventFixture, modify, currentClub: this.currentClub() },
      currentUser: this.account.getCurrentUser(),
    };
    return this.player.whileHidden(() => this.modals.open(fixtureForm, inputs, tallSheet));
  }
}
