import { Directive, inject, input, signal } from '@angular/core';
import type { OpenClub, RegistrationObject } from '@common/wire/registration';
import type { ViewWillEnter } from '@ionic/angular';
import { NavController } from '@ionic/angular/nav-controller';
import { ClubRegisterService } from './club-register.service';
import { KeptRegistrationService } from './kept-registration.service';

/** A step of a family's registration. If there is no registration to continue, it opens the page where one begins. */
@Directive()
export abstract class StepPage implements ViewWillEnter {
  protected readonly register = inject(ClubRegisterService);
  protected readonly kept = inject(KeptRegistrationService);
  protected readonly navigation = inject(NavController);

  readonly clubShortcode = input('');

  protected readonly voucher = signal<OpenClub | undefined>(undefined);
  /** A copy of the registration. Use `extendRegObject()` to change the original. */
  protected readonly regObj = signal<RegistrationObject | undefined>(undefined);

  async ionViewWillEnter(): Promise<void> {
    const club = await this.kept.club(this.clubShortcode());
    const regObj = this.register.getRegObj();
    if (!club || !regObj) {
      const start = this.register.startPage(this.clubShortcode());
      await this.navigation.navigateRoot(start, { replaceUrl: true });
      return;
    }

    this.regObj.set({ ...regObj });
    this.voucher.set(club);
    await this.entered(club, regObj);
  }

  protected abstract entered(club: OpenClub, regObj: RegistrationObject): void | Promise<void>;

  /** Removes a person who was entered by mistake. */
  protected remove(kind: 'players' | 'guardians', place: number): void {
    this.register.removePerson(kind, place);
    // The next person must not start with these details.
    this.kept.typed = {};
    this.regObj.update((regObj) => regObj && { ...regObj, ...this.register.getRegObj() });
  }

  protected async toPage(page: string): Promise<void> {
    await this.navigation.navigateForward(['/club/register', this.clubShortcode(), page]);
  }

  protected async backTo(page: string): Promise<void> {
    await this.navigation.navigateBack(['/club/register', this.clubShortcode(), page]);
  }
}
