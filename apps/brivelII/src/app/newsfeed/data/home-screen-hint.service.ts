import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { FirstViewService } from '@app/shared/data/first-view.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { filter, first, switchMap } from 'rxjs';

/** Recorded on the server, because Safari forgets what it has stored. */
const HINT_CLOSED = 'closedHomeScreenHint';

/**
 * Explains once how to add the app to an iPhone's home screen. Safari deletes the data of a website that nobody has opened
 * for seven days, also the login, and shows no notifications. An app on the home screen is spared this.
 */
@Service()
export class HomeScreenHintService {
  private readonly alerts = inject(AlertsService);
  private readonly firstView = inject(FirstViewService);
  private readonly userActions = inject(UserActionService);

  constructor() {
    inject(UserAccountService)
      .pushNotificationTrigger.pipe(
        filter(Boolean),
        switchMap(() =>
          this.userActions.hasAction(HINT_CLOSED).pipe(first((action) => action !== undefined)),
        ),
        filter((action) => !action),
      )
      .subscribe(() => void this.showHint());
  }

  private async showHint(): Promise<void> {
    await this.firstView.firstPageVisible;
    await this.alerts.showMessage('homeScreenHint.title', 'homeScreenHint.text', 'homeScreenHint.close');
    this.userActions.record(HINT_CLOSED);
  }
}
