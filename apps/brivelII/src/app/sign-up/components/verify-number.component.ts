import { Component, computed, ElementRef, inject, input, type OnInit, output, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { FormControl, FormGroup, ReactiveFormsModule, Validators } from '@angular/forms';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { GeoLocationService } from '@app/platform/data/geo-location.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import { PlatformService } from '@app/platform/data/platform.service';
import { ToastService } from '@app/platform/data/toast.service';
import { PhoneInputComponent } from '@app/shared/components/phone-input.component';
import type { PhoneValue } from '@app/shared/data/phone-value';
import { ionic } from '@app/shared/ionic';
import { bottomSheet, ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { IonModalToken } from '@ionic/angular/ion-modal-token';
import { TranslatePipe } from '@ngx-translate/core';
import { GeocodingService } from '../data/geocoding.service';
import { MobileSignInService, type SentPhoneCode } from '../data/mobile-sign-in.service';
import { explainUnknown } from '../sign-up.screens';

/** The result for a phone number: either a code was sent, or the person has chosen another way to find a club. */
export interface PhoneValidation extends Omit<SentPhoneCode, 'action'> {
  action: SentPhoneCode['action'] | 'createNew' | 'findClub';
  userNumber: PhoneValue;
}

/** Asks for a phone number and sends a code to it. It can be a modal of its own, or part of another page. */
@Component({
  selector: 'app-verify-number',
  imports: [ionic, PhoneInputComponent, ReactiveFormsModule, TranslatePipe],
  templateUrl: './verify-number.component.html',
  styleUrl: './verify-number.component.css',
  host: { '(window:keyboardDidShow)': 'fadePlaceHolder()' },
})
export class VerifyNumberComponent implements OnInit {
  private readonly alerts = inject(AlertsService);
  private readonly contactUtils = inject(ContactUtilsService);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef);
  private readonly geocoding = inject(GeocodingService);
  private readonly language = inject(LanguageService);
  private readonly location = inject(GeoLocationService);
  private readonly mobileSignIn = inject(MobileSignInService);
  private readonly modals = inject(ModalService);
  private readonly overlay = inject(IonModalToken, { optional: true });
  private readonly platform = inject(PlatformService);
  private readonly toasts = inject(ToastService);

  readonly showCancel = input(false);
  readonly inline = input(false);
  /** True on the welcome page, where the empty field shows an example. */
  readonly homepage = input(false);
  /** Shows the compact version of the form, for signing up. */
  readonly is22 = input(false);
  readonly doPhoneValidation = output<PhoneValidation>();

  protected readonly phoneForm = new FormGroup({
    phone: new FormControl<PhoneValue | null>(null, Validators.required),
  });
  private readonly status = toSignal(this.phoneForm.statusChanges, { initialValue: 'INVALID' });
  protected readonly isInvalid = computed(() => this.status() !== 'VALID');
  protected readonly showNumber = signal(false);
  protected readonly doingSomeLoading = signal(false);
  protected readonly showPlaceHolder = signal(true);
  protected readonly preferredCountries = signal(['us', 'au', 'gb']);
  /** The country where the device is. */
  protected readonly deviceCountry = signal('');

  protected readonly continue = new Task(async () => {
    const { phone } = this.phoneForm.value;
    if (!phone) return;

    const sentCode = await this.mobileSignIn.requestCode(phone.internationalNumber);
    if (sentCode) {
      this.doPhoneValidation.emit({ ...sentCode, userNumber: phone });
    } else {
      await this.explainInvite(phone);
    }
  });

  ngOnInit(): void {
    if (!this.inline()) {
      void this.requestLocation();
    }
  }

  protected showNumberBox(): void {
    this.showNumber.set(true);
    void this.requestLocation();
  }

  /**
   * Selects the country by the device's location. An iPhone asks for permission itself, so no explanation is shown
   * there.
   */
  protected async requestLocation(): Promise<void> {
    const needsExplanation = this.platform.name !== 'ios';
    if (needsExplanation) {
      const isAllowed = await this.askForLocation();
      if (!isAllowed) {
        this.doingSomeLoading.set(false);
        this.focusOnPhone();
        return;
      }
    }
    await this.getLocation();
  }

  private askForLocation(): Promise<boolean> {
    const text = (part: number) => this.language.text(`validate.locationExplain${part}`);
    const explanation = markup`<p>${text(2)}</p><p>${text(3)}</p><p>${text(4)}</p>`;
    return this.alerts.confirm(text(1), explanation, 'Yes', 'No');
  }

  /** Finds the country where the device is, and selects it. */
  private async getLocation(): Promise<void> {
    const canLocateDevice = 'geolocation' in navigator;
    if (!canLocateDevice) {
      this.focusOnPhone();
      return;
    }

    this.doingSomeLoading.set(true);
    try {
      const { coords } = await this.location.getCurrentPosition();
      const addressParts = await this.geocoding.addressPartsAt(coords);
      const countryCode = this.contactUtils.getCountry(addressParts, 'SHORT');
      if (countryCode) {
        this.setPreferredCountries(countryCode);
      }
    } catch {
      void this.toasts.presentToast('validate.loactionUnavailable');
    }
    this.doingSomeLoading.set(false);
    this.focusOnPhone();
  }

  setPreferredCountries(countryCode: string): void {
    const deviceCountry = countryCode.toLowerCase();
    const otherCountries = this.preferredCountries().filter((country) => country !== deviceCountry);
    this.preferredCountries.set([deviceCountry, ...otherCountries]);
    this.deviceCountry.set(deviceCountry);
  }

  private focusOnPhone(): void {
    setTimeout(() => {
      const isAlreadyEntered = !!this.phoneForm.value.phone;
      if (isAlreadyEntered) return;

      const phoneField = this.element.nativeElement.querySelector<HTMLElement>('#phone');
      (phoneField ?? document.getElementById('phone'))?.focus();
    }, 300);
  }

  /** Explains that no account has this phone number. The person may be new, or have an account with another number. */
  private async explainInvite(phone: PhoneValue): Promise<void> {
    const action = await this.modals.open(explainUnknown, { theNumberObj: phone }, bottomSheet);
    if (!action) return;

    if (this.inline()) {
      this.doPhoneValidation.emit({
        action,
        userNumber: phone,
        clientShouldSMS: false,
        codeLength: undefined,
      });
    } else {
      await this.overlay?.dismiss(phone, action);
    }
  }

  protected ifDisabledShowMessage(): void {
    if (this.homepage() && this.isInvalid()) {
      this.checkMobile();
    }
  }

  private checkMobile(): void {
    const phoneField = this.element.nativeElement.querySelector<HTMLInputElement>('#phone');
    if (phoneField?.value) return;

    void this.toasts.presentTimedToast('validate.enterAMobileNumberToConnect', {
      duration: 2000,
      position: 'middle',
      color: 'dark',
    });
  }

  /** Hides the example when the keyboard opens, because it could be mistaken for a number that was already entered. */
  protected fadePlaceHolder(): void {
    const isOnWelcomePage = this.inline() && this.homepage();
    if (isOnWelcomePage) {
      setTimeout(() => this.showPlaceHolder.set(false), 1000);
    }
  }

  protected async onCancel(): Promise<void> {
    await this.overlay?.dismiss();
  }
}
