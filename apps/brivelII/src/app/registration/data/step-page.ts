import { Directive, inject, input, signal } from '@angular/core';
import type { OpenClub, RegistrationObject } from '@common/wire/registration';
import type { ViewWillEnter } from '@ionic/angular';
import { NavController } from '@ionic/angular/nav-controller';
import { ClubRegisterService } from './club-register.service';
import { RegistrationDraftService } from './registration-draft.service';

/** A step of a family's registration. If there is no registration to continue, it opens the page where one begins. */
@Directive()
export abstract class StepPage implements ViewWillEnter {
  protected readonly clubRegister = inject(ClubRegisterService);
  protected readonly registrationDraft = inject(RegistrationDraftService);
  protected readonly navigation = inject(NavController);

  readonly clubShortcode = input('');

  protected readonly voucher = signal<OpenClub | undefined>(undefined);
  /** A copy of the registration. Use `extendRegObject()` to change the original. */
  protected readonly regObj = signal<RegistrationObject | undefined>(undefined);

  async ionViewWillEnter(): Promise<void> {
    const clubCode = this.clubShortcode();
    const club = await this.registrationDraft.loadClub(clubCode);
    const regObj = this.clubRegister.getRegObj();
    if (!club || !regObj) {
      const page = this.clubRegister.pageWithoutRegistration(clubCode);
      await this.navigation.navigateRoot(page, { replaceUrl: true });
      return;
    }

    this.regObj.set({ ...regObj });
    this.voucher.set(club);
    await this.showStep(club, regObj);
  }

  /** Prepares the contents of the page when its club and the registration are loaded. */
  protected abstract showStep(club: OpenClub, regObj: RegistrationObject): void | Promise<void>;

  /** Removes a person who was entered by mistake. */
  protected removePerson(kind: 'players' | 'guardians', index: number): void {
    this.clubRegister.removePerson(kind, index);
    // The next person must not start with these details.
    this.registrationDraft.lastPageDraft = {};
    this.regObj.update((regObj) => regObj && { ...regObj, ...this.clubRegister.getRegObj() });
  }

  protected async openStep(page: string): Promise<void> {
    await this.navigation.navigateForward(['/club/register', this.clubShortcode(), page]);
  }

  protected async goBackToStep(page: string): Promise<void> {
    await this.navigation.navigateBack(['/club/register', this.clubShortcode(), page]);
  }
}
