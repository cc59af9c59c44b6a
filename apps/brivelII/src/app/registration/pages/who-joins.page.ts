import { Component, computed, inject, input, signal } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { needHelp } from '@app/sign-up/sign-up.screens';
import type { OpenClub } from '@common/wire/registration';
import type { ViewWillEnter } from '@ionic/angular';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubHeadComponent } from '../components/club-head.component';
import { ClubRegisterService } from '../data/club-register.service';
import { KeptRegistrationService } from '../data/kept-registration.service';
import { cutOffDates } from '../data/start-page';

/** Asks who wants to join: the person themselves, or somebody for whom they are the guardian. */
@Component({
  selector: 'app-page1',
  imports: [ionic, ClubHeadComponent, TranslatePipe],
  templateUrl: './who-joins.page.html',
  styleUrl: './who-joins.page.css',
})
export class Page1Page implements ViewWillEnter {
  private readonly register = inject(ClubRegisterService);
  private readonly dates = inject(DateTimeService);
  private readonly kept = inject(KeptRegistrationService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);

  readonly clubShortcode = input('');

  protected readonly voucher = signal<OpenClub | undefined>(undefined);
  protected readonly wording = computed(() => {
    const chosen = this.voucher()?.registrationSettings?.['startPageWording'];
    return chosen === 'forms' || chosen === 'players' ? chosen : 'usual';
  });
  /** The day that decides who is a junior. */
  protected readonly cutOff = computed(() => {
    const club = this.voucher();
    return (
      club &&
      cutOffDates(club, this.wording() === 'usual', (time, format) => this.dates.toFormat(time, format))
    );
  });

  async ionViewWillEnter(): Promise<void> {
    const code = this.clubShortcode();
    const club = await this.kept.club(code);
    if (club) {
      this.voucher.set(club);
    } else {
      await this.navigation.navigateRoot(code ? ['/club/register', code] : '/');
    }
  }

  protected async registerMyself(): Promise<void> {
    this.register.initRegObj('myself');
    this.register.extendRegObject({ over18: true });
    await this.toProfile();
  }

  protected async registerOther(): Promise<void> {
    this.register.initRegObj('other');
    await this.toProfile();
  }

  protected async needHelp(): Promise<void> {
    await this.modals.open(needHelp, { fromPage: 'club register page1' });
  }

  protected async back(): Promise<void> {
    const before = this.register.skipsPrivacy ? [] : ['privacy'];
    await this.navigation.navigateBack(['/club/register', this.clubShortcode(), ...before]);
  }

  private async toProfile(): Promise<void> {
    await this.navigation.navigateForward(['/club/register', this.clubShortcode(), 'profile']);
  }
}
