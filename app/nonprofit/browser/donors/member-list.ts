// Who gives, for forms: the members of a church, the donors of others.
import { SharedList } from '../../../frame/browser/lists.ts';
import { pickerOver } from '../../../frame/browser/picker.ts';
import type { Member } from '../../common/church.ts';
import { onGivingChanged } from '../changes.ts';

/** Active ones. */
export const memberList = new SharedList<Member>({ path: '/api/church/members' });
onGivingChanged(() => memberList.invalidate());

const nameOf = ({ donor_name, envelope_number: envelope }: Member) =>
  envelope ? `${donor_name} (#${envelope})` : donor_name;

export const memberPicker = pickerOver(memberList, 'Select Member...', nameOf);
export const donorPicker = pickerOver(memberList, 'Select Donor...', nameOf);
