/*
 * Wraps the shared person form in a page on an Ionic navigation stack. Every change in the form is
 * kept with its validity, which enables the button in the footer, and the raw values go to the
 * optional `typing` callback. Confirming removes the page and then hands the form to `done`, while
 * going back leaves without calling `done`.
 */
import { Component, inject, input, signal } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { IonNav } from '@ionic/angular/ion-nav';
import { TranslatePipe } from '@ngx-translate/core';
import { type PersonForm, PersonFormComponent } from '../components/person-form.component';
import type { PersonValues } from '../data/check-in-record';
import { CheckInStackService } from '../data/check-in-stack.service';

/** A form for somebody whom a member brings along, and whom the club doesn't know. */
@Component({
  selector: 'app-add-person',
  imports: [ionic, PersonFormComponent, TranslatePipe],
  template: `
    <ion-header class="ion-no-border">
      <ion-toolbar>
        <ion-buttons slot="start">
          <ion-button fill="clear" [attr.aria-label]="'Back' | translate" (click)="back()">
            <ion-icon slot="icon-only" name="chevron-back" />
          </ion-button>
        </ion-buttons>
        <ion-title
          ><h1>{{ 'kestro.addAPerson' | translate }}</h1></ion-title
        >
      </ion-toolbar>
    </ion-header>
    <ion-content><app-person-form [typed]="typed()" (formChange)="formChange($event)" /></ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" [disabled]="!theForm()?.isValid" (click)="continue()">{{
          'kestro.addPerson' | translate
        }}</ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
})
export class AddPersonPage {
  private readonly stack = inject(IonNav);
  private readonly steps = inject(CheckInStackService);

  readonly done = input.required<(form: PersonForm) => unknown>();
  readonly typed = input<PersonValues>();
  /** Called after each change in the form. */
  readonly typing = input<(values: PersonValues) => void>();

  /**
   * Undefined until the form first reports itself, so the button starts disabled. Validity is
   * copied in because `form.valid` isn't a signal.
   */
  protected readonly theForm = signal<{ form: PersonForm; isValid: boolean } | undefined>(undefined);

  protected async back(): Promise<void> {
    await this.steps.back(this.stack);
  }

  protected formChange(form: PersonForm): void {
    // A new object each time makes the signal notify even if the form is the same instance.
    this.theForm.set({ form, isValid: form.valid });
    // Incomplete or invalid input is reported too, and `getRawValue` includes disabled controls.
    this.typing()?.(form.getRawValue());
  }

  protected async continue(): Promise<void> {
    const { form, isValid } = this.theForm() ?? {};
    if (!form || !isValid) return;

    // The page leaves the stack before the callback runs, so whatever `done` does starts from the
    // page below.
    await this.stack.pop();
    const onDone = this.done();
    onDone(form);
  }
}
