import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import type { MatchFilterEntry } from '@app/shared/data/selection-changes';
import { ModalService } from '@app/shared/modal.service';
import { matchFilterPicker } from '../events.screens';

/** Lets a person choose which events and teams are shown side by side. */
@Service()
export class MatchFilterService {
  private readonly alerts = inject(AlertsService);
  private readonly modals = inject(ModalService);

  /** Lets the person choose what is visible. If they hide everything, this asks again. */
  async chooseVisibleMatches(
    matches: MatchFilterEntry[],
    tap: Event,
  ): Promise<MatchFilterEntry[] | undefined> {
    const choice = await this.modals.open(matchFilterPicker, { matches }, { openedBy: tap });
    if (!choice || choice.some(({ visible }) => visible)) return choice;

    await this.alerts.showMessage('selectionManager.filter.none', 'selectionManager.filter.noneText');
    return this.chooseVisibleMatches(choice, tap);
  }
}
