import { HttpClient } from '@angular/common/http';
import { inject, Service } from '@angular/core';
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
@Service()
export class AddressLookupService {
  // This is an external service, so the app's own `HttpService` isn't used, which would send the person's credentials.
  private readonly http = inject(HttpClient);

  readonly isAvailable = !!Environment.addressLookup;

  /** Emits undefined if the service fails, and an empty list if the postcode is unknown. */
  findAddresses(postcode: string): Observable<FoundAddress[] | undefined> {
    const url = `${Environment.addressLookup}/find/${encodeURIComponent(postcode)}`;
    const params = { 'api-key': Environment.getAddressApiKey, expand: 'true' };
    return this.http.get<{ addresses: FoundAddress[] }>(url, { params }).pipe(
      map(({ addresses }) => addresses),
      catchError(({ status }: { status?: number }) => {
        const isUnknownPostcode = status === 404 || status === 400;
        return of(isUnknownPostcode ? [] : undefined);
      }),
    );
  }
}

/** Returns a typed postcode in the form that the lookup service expects, or undefined if its length is wrong. */
export function toLookupPostcode(typedPostcode: string): string | undefined {
  const postcode = typedPostcode.trim().replace(' ', '');
  const hasValidLength = postcode.length > 4 && postcode.length < 8;
  return hasValidLength ? postcode : undefined;
}
