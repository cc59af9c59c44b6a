/*
 * Puts the fields for one person into the shared step frame, with a button that continues below
 * them. The parent owns the form: the same object goes to the fields, which change it, and to the
 * validity signal, which enables the button. Nothing is saved or opened here, because the step
 * only emits back and done.
 */
import { Component, input, output, viewChild } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { ionic } from '@app/shared/ionic';
import type { OpenClub, RegistrationLabel } from '@common/wire/registration';
import { TranslatePipe } from '@ngx-translate/core';
import { map, startWith, switchMap } from 'rxjs';
import type { PersonForm } from '../data/person-form';
import { PersonFieldsComponent } from './person-fields.component';
import { StepFrameComponent } from './step-frame.component';

/** A step with the fields for one person. Further fields can be added as its content. */
@Component({
  selector: 'app-person-step',
  imports: [ionic, PersonFieldsComponent, StepFrameComponent, TranslatePipe],
  template: `
    <app-step-frame [club]="club()" [heading]="heading()" (back)="back.emit()">
      @if (intro(); as text) {
        <p>{{ text }}</p>
      }
      <app-person-fields showExplanations [form]="form()" [club]="club()" [labels]="labels()" />
      <ng-content />
      <p class="soft">{{ 'createProfilePage.marked' | translate }}</p>
      <ion-footer>
        <ion-toolbar (click)="showMissing()">
          <ion-button expand="block" [disabled]="!isValid() || running()" (click)="done.emit()">{{
            'clubRegPage3.continue' | translate
          }}</ion-button>
        </ion-toolbar>
      </ion-footer>
    </app-step-frame>
  `,
  styles: `
    :host {
      display: contents;
    }
  `,
})
export class PersonStepComponent {
  private readonly fields = viewChild(PersonFieldsComponent);

  readonly club = input.required<OpenClub>();
  readonly heading = input.required<string>();
  readonly intro = input('');
  readonly form = input.required<PersonForm>();
  readonly labels = input.required<RegistrationLabel[]>();
  readonly running = input(false);
  readonly back = output();
  readonly done = output();

  /**
   * The validity of a form isn't a signal, so it is read again at each event of the form. The
   * start value covers a form that has had no event yet, and switchMap drops the events of a form
   * that has been replaced.
   */
  protected readonly isValid = toSignal(
    toObservable(this.form).pipe(
      switchMap((form) =>
        form.events.pipe(
          startWith(undefined),
          map(() => form.valid),
        ),
      ),
    ),
    { initialValue: false },
  );

  protected showMissing(): void {
    // Clicks on the enabled button bubble up to the toolbar too, so a valid form is left alone.
    // While asynchronous validators run, a form is neither valid nor invalid: the button is
    // disabled, but nothing is marked.
    if (this.form().invalid) {
      void this.fields()?.showMissing();
    }
  }
}
