import { Component, inject, signal } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { Contact } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { GotoPageService, type PageLink } from '../data/goto-page.service';

/** The first steps for who has just made a club. */
@Component({
  selector: 'app-welcome-card',
  imports: [ionic, TranslatePipe],
  templateUrl: './welcome-card.component.html',
  styleUrl: './welcome-card.component.css',
})
export class WelcomeCardComponent {
  private readonly account = inject(UserAccountService);
  private readonly goto = inject(GotoPageService);
  private readonly labels = inject(ContactLabelService);

  private readonly share: PageLink = { funcName: 'shareClub' };
  private readonly design: PageLink = { funcName: 'appDesign' };
  protected readonly canShare = this.goto.leads(this.share);
  protected readonly canCustomise = this.goto.leads(this.design);

  protected readonly waiting = signal<readonly Contact[]>([]);

  constructor() {
    void this.askWhoWaits();
  }

  protected async letIn(): Promise<void> {
    await this.goto.open({ funcName: 'waitingRoom' });
    this.labels.forgetWaiting();
    await this.askWhoWaits();
  }

  private async askWhoWaits(): Promise<void> {
    const user = this.account.getCurrentUser();
    this.waiting.set(await firstValueFrom(this.labels.getWaitingRoomUsers(user), { defaultValue: [] }));
  }

  protected async shareClubLink(): Promise<void> {
    await this.goto.open(this.share);
  }

  protected async customise(): Promise<void> {
    await this.goto.open(this.design);
  }
}
