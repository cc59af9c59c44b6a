import { Service } from '@angular/core';
import { BehaviorSubject, type Observable } from 'rxjs';

/** The visible part of the home page on a phone: 0 for the dashboard, 1 for the notifications. */
@Service()
export class MobileHomeService {
  private readonly mobileSlides = new BehaviorSubject(0);

  getMobileSlides(): Observable<number> {
    return this.mobileSlides;
  }

  setMobileSlide(index: number): void {
    this.mobileSlides.next(index);
  }
}
