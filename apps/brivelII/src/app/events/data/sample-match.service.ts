/*
 * Creates one demo match for a team that the user manages and reports whether it was saved. A flag
 * in the service guards the whole sequence: it blocks further calls during an attempt and after a
 * success, and is released when no match came about.
 */
import { inject, Service } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { firstDefinedValue } from '@common/loadable';
import type { EventFixture } from '@common/wire/events';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { demoFixture } from './demo-fixture';
import { EventSavingService } from './event-saving.service';

/** Shows new managers what a match looks like in the calendar. */
@Service()
export class SampleMatchService {
  private readonly labels = inject(ContactLabelService);
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  private readonly saving = inject(EventSavingService);

  private onlyDoDemoFixtureOnce = false;

  async createSampleMatch(user: CurrentUser, club?: ClubRecord): Promise<boolean> {
    if (this.onlyDoDemoFixtureOnce || !club?.club) return false;

    // Set before the first `await`, so that a second call in the meantime returns false instead of
    // creating a second match.
    this.onlyDoDemoFixtureOnce = true;
    const [team] = await firstDefinedValue(this.labels.getTeamsIManage(user.addressLabels));
    const saturday = this.dates.getLocal().set({ weekday: 6 }).startOf('day');
    // `text` is called synchronously while the fixture is built, so the texts have to be there
    // first.
    await this.language.loadAllTexts();
    let sampleMatch: EventFixture | false = false;
    if (team) {
      const addressBookId = user.address?.addressBookId ?? club.addressBookId;
      const translate = (key: string) => this.language.text(key);
      const change = {
        eventFixtureId: -1,
        localId: Date.now(),
        contactLabelIds: [team.contactLabelId],
        sendPrompts: false,
        updateFields: demoFixture(saturday, club.timezone, addressBookId, translate),
      };
      // The person didn't ask for this match, so show no toast.
      sampleMatch = await this.saving.saveEvent(change, { isOneOfMany: true });
    }
    // Without a managed team, or if saving returns false, this clears the flag and a later call
    // can try again.
    this.onlyDoDemoFixtureOnce = !!sampleMatch;
    return !!sampleMatch;
  }
}
