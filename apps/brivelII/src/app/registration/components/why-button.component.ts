/*
 * Shows a help button and, on a click, passes two text keys to the service that explains them. The
 * parent only names the field, and the table supplies both keys. The button has its own type so
 * that it doesn't submit a form around it.
 */
import { Component, computed, inject, input } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ExplainWhyService } from '@app/sign-up/data/explain-why.service';
import { TranslatePipe } from '@ngx-translate/core';

/** The texts for each field: why the club asks for it, and who can see it. */
const EXPLANATIONS = {
  name: ['identifyYou', 'adminsTeamMates'],
  mobile: ['mobileWhy', 'mobileWho'],
  email: ['emailWhy', 'emailWho'],
  gender: ['genderWhy', 'adminsManagers'],
  dob: ['dobWhy', 'dobWho'],
  occupation: ['occupationWhy', 'adminsTeamManagers'],
  address: ['addressWhy', 'adminsTeamManagers'],
  section: ['regLabelWhy', 'adminsTeamMates'],
  relationship: ['relationshipWhy', 'relationshipWho'],
} as const;

/** A button that explains the field beside it. */
@Component({
  selector: 'app-why-button',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-button
      type="button"
      fill="clear"
      [attr.aria-label]="'completeProfile.why' | translate: { field: label() }"
      (click)="explain()"
    >
      <ion-icon slot="icon-only" name="help-circle-outline" />
    </ion-button>
  `,
  styles: `
    ion-button {
      block-size: 56px;
      margin: 0;
    }
  `,
})
export class WhyButtonComponent {
  private readonly explainWhyService = inject(ExplainWhyService);

  /**
   * Only keys of the table are accepted, so a new field needs an entry there first.
   */
  readonly of = input.required<keyof typeof EXPLANATIONS>();
  /**
   * Fills the field name in the button's accessible label, and has no effect on the explanation.
   */
  readonly label = input('');
  private readonly explanation = computed(() => EXPLANATIONS[this.of()]);

  protected explain(): void {
    // The order in the table matters: for dob, field becomes dobWhy and audience becomes dobWho.
    const [field, audience] = this.explanation();
    void this.explainWhyService.explainWhy(field, audience);
  }
}
