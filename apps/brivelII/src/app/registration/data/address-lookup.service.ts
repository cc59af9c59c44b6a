import { HttpClient } from '@angular/common/http';
import { inject, Injectable } from '@angular/core';
import { Environment } from '@common/environment';
import { catchError, map, type Observable, of } from 'rxjs';

export interface FoundAddress {
  line_1: string;
  line_2: string;
  town_or_city: string;
  county: string;
  country: string;
  formatted_address: string[];
}

/** Finds the addresses for a British postcode. */
@Injectable({ providedIn: 'root' })
export class AddressLookupService {
  // This is an external service, so the app's own `HttpService` isn't used, which would send the person's credentials.
  private readonly http = inject(HttpClient);

  readonly isOn = !!Environment.addressLookup;

  /** Emits undefined if the service fails, and an empty list if the postcode is unknown. */
  find(postcode: string): Observable<FoundAddress[] | undefined> {
    const address = `${Environment.addressLookup}/find/${encodeURIComponent(postcode)}`;
    const params = { 'api-key': Environment.getAddressApiKey, expand: 'true' };
    return this.http.get<{ addresses: FoundAddress[] }>(address, { params }).pipe(
      map(({ addresses }) => addresses),
      catchError(({ status }: { status?: number }) => of(status === 404 || status === 400 ? [] : undefined)),
    );
  }
}

/** The postcode in the form that the service expects. Undefined if its length is wrong. */
export function lookedUp(typed: string): string | undefined {
  const postcode = typed.trim().replace(' ', '');
  return postcode.length > 4 && postcode.length < 8 ? postcode : undefined;
}
