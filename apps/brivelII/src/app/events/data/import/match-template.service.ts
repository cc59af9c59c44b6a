import { computed, inject, linkedSignal, Service, signal } from '@angular/core';
import { ChooseTeamService } from '@app/contacts/data/choose-team.service';
import { LanguageService } from '@app/platform/data/language.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ProductType } from '@common/product-type';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture, ResponseOptions } from '@common/wire/events';
import type { ClubRecord } from '@common/wire/session';
import { AddEditEventService } from '../add-edit-event.service';
import { EventPickersService } from '../event-pickers.service';
import { EventProductsService } from '../event-products.service';
import { EventRightsService } from '../event-rights.service';
import { FixtureTableService } from './fixture-table.service';
import { type ImportSettings } from './imported-fixture';

/** What all matches of an import have in common, such as their team and the time to meet. */
@Service({ autoProvided: false })
export class MatchTemplateService {
  private readonly eventRights = inject(EventRightsService);
  private readonly eventProducts = inject(EventProductsService);
  private readonly table = inject(FixtureTableService);
  private readonly language = inject(LanguageService);
  private readonly account = inject(UserAccountService);
  private readonly adding = inject(AddEditEventService);
  private readonly teamChooser = inject(ChooseTeamService);
  private readonly pickers = inject(EventPickersService);

  /** The id of a team, if the person comes from its calendar. */
  readonly openedTeamId = signal<string | undefined>(undefined);
  /** The team for rows that don't name one. It stays selected when the club's teams are loaded again. */
  readonly team = linkedSignal<ContactLabel[] | undefined, ContactLabel | undefined>({
    source: () => this.eventRights.allLabels(),
    computation: (labels, previous) => {
      const previousTeam = previous?.value;
      if (!labels) return previousTeam;
      const teamId = previousTeam?.contactLabelId ?? Number(this.openedTeamId());
      return labels.find(({ contactLabelId }) => contactLabelId === teamId);
    },
  });
  readonly platformName = signal('');
  readonly baseEvent = signal<EventFixture | undefined>(undefined);
  readonly feeNames = computed(() => {
    const event = this.baseEvent();
    return event?.stripeProductIds?.length ? this.eventProducts.calcProductSentence(event) : '';
  });
  /**
   * How many minutes before the match people meet. 0 for no meeting time, and an empty text while the field is empty.
   */
  readonly meetMinutes = signal<number | ''>(0);
  readonly sendPrompts = signal(false);
  readonly settings = computed<ImportSettings | undefined>(() => {
    const baseEvent = this.baseEvent();
    if (!baseEvent) return undefined;

    return {
      baseEvent,
      team: this.team(),
      meetMinutes: this.meetMinutes() || 0,
      reading: this.table.readingSettings(),
      platformName: this.platformName(),
      title: this.language.text('events.newEvent.multipleFixtures.defaultTitle'),
    };
  });

  /** Creates the event that serves as a template for every imported match. */
  setUpBaseEvent({ clientSettings }: ClubRecord): void {
    const savedOptions = this.account.getCurrentUser().brivelSettings?.responseOptions?.fixture;
    const responseOptions: ResponseOptions = {
      ...structuredClone(savedOptions ?? {}),
      kestroFromEvent: clientSettings?.['useKestroFromEvent'] === true,
    };
    const hasDeadline = (savedOptions?.availabilityDeadline ?? -1) > -1;
    if (hasDeadline) {
      responseOptions.availabilityDeadline = -1;
    }
    this.baseEvent.set({
      ...this.adding.baseFixture(this.team()),
      // The dates come from the table.
      dates: [],
      firstPromptDuration: 0,
      finalPromptDuration: 0,
      responseOptions,
    });
  }

  /** Asks for the team of all rows that don't name one. */
  async chooseDefaultTeam(): Promise<ContactLabel | undefined> {
    const team = await this.askForTeam();
    if (team) {
      this.team.set(team);
    }
    return team;
  }

  async askForTeam(): Promise<ContactLabel | undefined> {
    const user = this.account.getCurrentUser();
    const chosenTeams = await this.teamChooser.chooseTeam(user, 'event', { eventType: 'Fixture' });
    return chosenTeams?.[0];
  }

  changeBaseEvent(fields: Partial<EventFixture>): void {
    this.baseEvent.update((event) => event && { ...event, ...fields });
  }

  async chooseFees(): Promise<void> {
    const event = this.baseEvent();
    if (!event) return;

    const chosenProducts = await this.eventProducts.openChooseProduct(ProductType.MatchFee, event);
    if (chosenProducts) {
      this.changeBaseEvent(chosenProducts);
    }
  }

  setMeetMinutes(text: unknown): void {
    const minutes = Math.trunc(Number(text));
    this.meetMinutes.set(minutes > 0 ? minutes : '');
  }

  setCheckInAllowed(isAllowed: boolean): void {
    const responseOptions = { ...this.baseEvent()?.responseOptions, kestroFromEvent: isAllowed };
    this.changeBaseEvent({ responseOptions });
  }

  async changeSettings(): Promise<void> {
    const baseEvent = this.baseEvent();
    if (!baseEvent) return;

    const changedEvent = await this.pickers.advancedSettings(baseEvent);
    if (changedEvent) {
      this.baseEvent.set(changedEvent);
    }
  }
}
