import { type Type, Service } from '@angular/core';
import type { IonNav } from '@ionic/angular/ion-nav';

/**
 * Opens and closes the steps of a check-in. They share one page, but each has its own entry in the browser's history,
 * so that the back button works.
 */
@Service()
export class CheckInStackService {
  async push(stack: IonNav, page: Type<unknown>, inputs?: Record<string, unknown>): Promise<void> {
    // Leave out `modal`, because an open modal belongs to the previous entry of the history.
    const state = { ...history.state, modal: undefined, checkInStep: true };
    history.pushState(state, '');
    await stack.push(page, inputs);
  }

  async back(stack: IonNav): Promise<void> {
    if (history.state?.checkInStep) {
      history.back();
    } else {
      await stack.pop();
    }
  }
}
