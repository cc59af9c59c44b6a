import { Injectable, type Type } from '@angular/core';
import type { IonNav } from '@ionic/angular/ion-nav';

/** The steps of a check-in lie on one page. Each has an entry in the history, so a browser's way back leads through them. */
@Injectable({ providedIn: 'root' })
export class CheckInStackService {
  async push(stack: IonNav, page: Type<unknown>, inputs?: Record<string, unknown>): Promise<void> {
    // What lay over the step before has an entry of its own, and this one isn't it.
    history.pushState({ ...history.state, modal: undefined, checkInStep: true }, '');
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
