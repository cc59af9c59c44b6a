import { dependantIdsOf, isDeletedMember } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import type { NewsfeedPost } from '@common/wire/newsfeed';

/**
 * The officers who decide about a reported post: those responsible for safeguarding, or else all administrators. The
 * post's author and their family are never among them.
 */
export function officersForReport(
  post: Pick<NewsfeedPost, 'userAccountId'>,
  members: readonly Contact[],
): Contact[] {
  const author = members.find(({ userAccountId }) => userAccountId === post.userAccountId);
  const authorsFamily = new Set([post.userAccountId, ...familyIdsOf(author)]);
  const administrators = members.filter(
    (member) =>
      member.voucherAdministrator &&
      !isDeletedMember(member) &&
      !familyIdsOf(member).some((id) => authorsFamily.has(id)),
  );
  const safeguarding = administrators.filter(
    ({ address }) => address.clubAccesses?.roleRef === 'safeGuarding',
  );
  return safeguarding.length ? safeguarding : administrators;
}

/** The ids of a member and their children. Two parents have a child in common. */
const familyIdsOf = (member?: Contact): number[] =>
  member ? [member.userAccountId, ...dependantIdsOf(member, member.addressBookId)] : [];
