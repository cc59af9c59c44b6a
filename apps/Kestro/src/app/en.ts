/*
 * Collects the English texts for the check-in as a list of objects, one per area, which
 * `CheckInDictionaries` merges in this order.
 */
import checkIn from '@app/check-in/i18n/en.json';
import platform from '@app/platform/i18n/en.json';
import session from '@app/session/i18n/en.json';
import shared from '@app/shared/i18n/en.json';
import signUp from '@app/sign-up/i18n/en.json';

/**
 * Of the sign-up texts, only `validate` is included. It stays wrapped in an object so that its
 * texts keep their `validate.` prefix after the merge.
 */
export default [checkIn, platform, session, shared, { validate: signUp.validate }];
