/** The maximum length of a single line, such as a name or a title. Input fields end there, and the server refuses more. */
export const MAX_LINE_LENGTH = 255;

/** The maximum length of texts with several lines, and of all fields that aren't listed here. */
export const MAX_TEXT_LENGTH = 10_000;

/** The maximum length of a web address. */
export const MAX_ADDRESS_LENGTH = 2000;

const lines = [
  'firstName',
  'lastName',
  'fullName',
  'displayName',
  'displayname',
  'clubName',
  'teamName',
  'playerName',
  'name',
  'title',
  'subtitle',
  'heading',
  'label',
  'tag',
  'subject',
  'emailSubject',
  'welcomeSubject',
  'email',
  'phone',
  'phoneNumber',
  'mobileNumber',
  'number',
  'e164Number',
  'gender',
  'dob',
  'dateOfBirth',
  'occupation',
  'relationshipType',
  'relationshipToPlayer',
  'position',
  'shirtNo',
  'userType',
  'clubRole',
  'address1',
  'address2',
  'address3',
  'city',
  'state',
  'postCode',
  'country',
  'countryName',
  'timezone',
  'venueName',
  'matchLocation',
  'meetLocation',
  'opponent',
  'opposition',
  'folderName',
  'groupDisplayName',
  'currency',
  'countryCode',
  'accountsReference',
  'emailUserName',
  'listName',
  'pageName',
  'sponsorName',
];

const longest = new Map<string, number>([
  ...lines.map((field): [string, number] => [field, MAX_LINE_LENGTH]),
  // A message may contain HTML.
  ['message', 20_000],
  // The score of a cricket match contains every ball.
  ['homeScore', 100_000],
  ['awayScore', 100_000],
  // These fields contain whole emails and pages.
  ['dataMap', 500_000],
  ['emailHTML', 500_000],
  ['emailText', 500_000],
  ['templateData', 500_000],
  ['registration', 500_000],
  ['jsonInput', 500_000],
  ['userDetails', 500_000],
  ['content', 5_000_000],
]);

/**
 * The maximum length of a text in a field with this name. If the field isn't listed, the limit of the record around it is
 * used.
 */
export const maxLengthOf = (field: string, around = MAX_TEXT_LENGTH): number => longest.get(field) ?? around;
