/*
 * Each action of the card passes a function name to the page opener, which does the navigation.
 * The waiting members come from the contact labels, and this list is the only data that the card
 * reloads.
 */
import { Component, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { GotoPageService } from '../data/goto-page.service';

/** Shows the first steps to somebody who has just created a club. */
@Component({
  selector: 'app-welcome-card',
  imports: [ionic, TranslatePipe],
  templateUrl: './welcome-card.component.html',
  styleUrl: './welcome-card.component.css',
})
export class WelcomeCardComponent {
  private readonly pageOpener = inject(GotoPageService);
  private readonly labels = inject(ContactLabelService);

  /**
   * The empty list lets the template read the members before the first value arrives.
   */
  protected readonly waitingMembers = toSignal(this.labels.waitingMembers, { initialValue: [] });

  protected async openWaitingRoom(): Promise<void> {
    await this.pageOpener.open({ funcName: 'waitingRoom' });
    // This runs only after open() has resolved. If it rejects, the error passes to the caller and
    // the list isn't reloaded.
    this.labels.reloadWaitingList();
  }

  protected async shareClubLink(): Promise<void> {
    await this.pageOpener.open({ funcName: 'shareClub' });
  }

  protected async customise(): Promise<void> {
    await this.pageOpener.open({ funcName: 'appDesign' });
  }
}
