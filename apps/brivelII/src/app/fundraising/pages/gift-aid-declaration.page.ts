/*
 * Leads a donor through the Gift Aid declaration and returns their id at the agency. On opening,
 * it fills the form from the profile and asks the agency for the donor, whose answer selects the
 * next step. With an active declaration, the modal closes by itself once the three confirmations
 * are given. Otherwise the donor enters their details, and `confirm` registers the donor if
 * necessary and activates the declaration. The id is kept from the first answer on, and both paths
 * close with it.
 */
import {
  Component,
  computed,
  type ElementRef,
  inject,
  input,
  type OnInit,
  signal,
  viewChild,
} from '@angular/core';
import { SwiftAidApiService } from '@app/payments/checkout/data/swift-aid-api.service';
import { RequestError } from '@app/session/data/websocket.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { Environment } from '@common/environment';
import type { GiftAidDonor } from '@common/wire/fundraising';
import type { CurrentUser } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { FundraisingPictureComponent } from '../components/fundraising-picture.component';

/**
 * 'checkAuth' lasts until the agency has answered. 'activeAuth' means that a declaration exists,
 * 'inActiveAuth' asks whether the donor wants one, and 'donorDetails' collects the data for it.
 */
type Step = 'checkAuth' | 'activeAuth' | 'inActiveAuth' | 'donorDetails';

/**
 * `satisfies` ties the names to the keys of `GiftAidDonor`, while `as const` keeps them as
 * literals. The `autocomplete` values are the standard tokens by which browsers fill in a form.
 */
const fields = [
  { name: 'email', autocomplete: 'email' },
  { name: 'firstName', autocomplete: 'given-name' },
  { name: 'lastName', autocomplete: 'family-name' },
  { name: 'addressLine1', autocomplete: 'address-line1' },
  { name: 'postCode', autocomplete: 'postal-code' },
  { name: 'country', autocomplete: 'country-name' },
] as const satisfies { name: keyof GiftAidDonor; autocomplete: string }[];
const emptyDonor: GiftAidDonor = {
  email: '',
  firstName: '',
  lastName: '',
  addressLine1: '',
  postCode: '',
  country: '',
};

/**
 * Asks a donor for the declaration with which the club can claim tax back. Closes with the donor's id at the agency
 * that claims it.
 */
@Component({
  selector: 'app-gift-aid-declaration',
  imports: [ionic, ModalHeadComponent, FundraisingPictureComponent, TranslatePipe],
  templateUrl: './gift-aid-declaration.page.html',
  styleUrl: './gift-aid-declaration.page.css',
})
export class GiftAidDeclarationComponent extends ModalScreen<string> implements OnInit {
  private readonly api = inject(SwiftAidApiService);

  readonly user = input.required<CurrentUser>();

  protected readonly agency = Environment.giftAid;
  protected readonly fields = fields;
  protected readonly page = signal<Step>('checkAuth');
  protected readonly didDonationConfirm = signal(false);
  protected readonly isOwnMoneyConfirm = signal(false);
  protected readonly isDonationConfirm = signal(false);
  protected readonly donorCreate = signal(emptyDonor);
  /**
   * Covers every key of the donor, and spaces alone don't count: a postcode of '  ' gives false.
   */
  protected readonly isFilled = computed(() =>
    Object.values(this.donorCreate()).every((value: string) => value.trim()),
  );
  /** True if no declaration is possible, for example because the agency didn't answer. The donation is still valid. */
  protected readonly noGiftAid = signal(false);
  private readonly areStatementsConfirmed = computed(
    () => this.isOwnMoneyConfirm() && this.isDonationConfirm(),
  );
  private donorId = '';

  private readonly details = viewChild<ElementRef<HTMLElement>>('details');

  async ngOnInit(): Promise<void> {
    // Comes before the request, so the details are already there when the donor reaches the form.
    this.fillFromProfile();
    const withDeclaration = true;
    try {
      const donor = await this.api.getDonorId(this.user().userAccountId, withDeclaration);
      // Set before the page changes, because `closeIfConfirmed` returns this id as soon as the
      // step is 'activeAuth'.
      this.donorId = donor.donorId ?? '';
      this.page.set(donor.activeAuth ? 'activeAuth' : 'inActiveAuth');
    } catch (error) {
      // Only a failed request means that no declaration is possible. Other errors are passed on,
      // so that they aren't hidden as an answer of the agency.
      if (!(error instanceof RequestError)) throw error;
      this.noGiftAid.set(true);
    }
  }

  private fillFromProfile(): void {
    const { email, firstName, lastName, address } = this.user();
    // A profile may have no address, or only a part of it. The missing parts become empty texts,
    // which `isFilled` then reports as not filled in.
    const { address1: addressLine1 = '', postCode = '', country = '' } = address ?? {};
    this.donorCreate.set({ email, firstName, lastName, addressLine1, postCode, country });
  }

  /** Continues with the donor's details if they say yes. If they take that back, returns to the question. */
  protected nextTo(saysYes: boolean): void {
    this.didDonationConfirm.set(saysYes);
    if (saysYes) {
      this.page.set('donorDetails');
    } else {
      this.page.set('inActiveAuth');
    }
  }

  protected decline(): void {
    // Closes without a result, by which the caller recognises that the donor declined.
    void this.close();
  }

  protected changeField(name: keyof GiftAidDonor, value: string | null | undefined): void {
    // Makes a copy, since the signal only notifies its readers of a new object, and `emptyDonor`
    // must stay empty for `clear`.
    this.donorCreate.update((donor) => ({ ...donor, [name]: value ?? '' }));
  }

  protected clear(): void {
    this.donorCreate.set(emptyDonor);
  }

  protected confirmStatement(statement: 'ownMoney' | 'donation', isConfirmed: boolean): void {
    if (statement === 'ownMoney') {
      this.isOwnMoneyConfirm.set(isConfirmed);
    } else {
      this.isDonationConfirm.set(isConfirmed);
    }
    const isLastStatement = statement === 'donation';
    if (this.page() === 'donorDetails' && isLastStatement && isConfirmed) {
      this.details()?.nativeElement.scrollIntoView({ behavior: 'smooth' });
    }
    // Called after each confirmation, so the donor can give them in any order.
    this.closeIfConfirmed();
  }

  protected confirmDonation(isConfirmed: boolean): void {
    this.didDonationConfirm.set(isConfirmed);
    this.closeIfConfirmed();
  }

  /** Closes the modal if the donor has an earlier declaration, and has confirmed it for this donation. */
  private closeIfConfirmed(): void {
    const hasEarlierDeclaration = this.page() === 'activeAuth';
    if (hasEarlierDeclaration && this.didDonationConfirm() && this.areStatementsConfirmed()) {
      void this.close(this.donorId);
    }
  }

  protected readonly canConfirm = computed(() => this.isFilled() && this.areStatementsConfirmed());

  protected readonly confirm = new Task(async () => {
    const donor = this.donorCreate();
    // The new id is stored before the next request. If that one fails, a second attempt reuses the
    // donor instead of creating another.
    if (!this.donorId) {
      const { donorId } = await this.api.createDonor(donor);
      this.donorId = donorId;
    }
    const { activeAuth: isDeclared } = await this.api.setDonorActiveAuth(donor, this.donorId);
    // The agency's answer decides, not the mere success of the request. Without an active
    // declaration, the modal stays open and shows that Gift Aid isn't possible.
    if (isDeclared) {
      await this.close(this.donorId);
    } else {
      this.noGiftAid.set(true);
    }
  });
}
