/*
 * Generates a long debate from a compact table, enough to fill more than a short page of the
 * discussion list. Each row holds a subject, the opening post and up to two answers. The row's
 * position alone decides the author, the age and who answers, so inserting a row shifts these for
 * all rows after it.
 */
import { helen, maya, oliver, post, wei, type SampleDiscussion } from './sample.ts'

/** A subject, its reason, and the answers that it got. */
const positions = [
  ['Yes, but with a shaking hand', 'The troops were a day’s march away. Signing was a bet on being too many to arrest.', 'Safety in numbers only works if you know the others will sign.', 'That is why they did it in one room, where everybody could watch.'],
  ['No: I was sent with instructions', 'My voters wrote down what I may agree to. A new constitution is not on the list.', 'Then ride home and ask them. It is only nine days each way.'],
  ['Yes, because of the bread', 'A loaf took half a day’s wage that summer. I could not have gone home with nothing.'],
  ['Rights for whom?', 'Half of the country is missing from the text. I would have asked for one more article.', 'Olympe de Gouges wrote it two years later. Look at how that ended.'],
  ['As a village priest: yes', 'I have more in common with my parish than with my bishop.'],
  ['As a bishop: certainly not', 'Somebody has to play the villain. Who runs the hospitals once the tithe is gone?', 'A fair question, and the Assembly had no answer for years.'],
  ['We know too much', 'It is easy to say no when you have read about 1793. They had not.', 'Good. Try to argue only from what they could have known that week.'],
  ['The one who refused', 'One deputy wrote “opposed” beside his name, and they let it stand. I find that the bravest signature.'],
  ['Yes, for the debt alone', 'Half of the budget went on interest. No lender would trust the crown without an assembly.'],
  ['I would have been ill that day', 'Honestly. And signed on Monday, once I had seen who was winning.', 'Several deputies had the very same illness.'],
  ['No, it went too fast', 'England took a century over what they tried in a summer.', 'England also had a civil war and beheaded a king.'],
  ['A locked door started it', 'If the hall had been open, would there have been an oath at all?'],
  ['Yes: America had just done it', 'Some men in that room had fought there. They had seen it work.'],
  ['What about the colonies?', 'I could not sign “free and equal” and keep my shares in sugar.', 'Many did exactly that. We read the letters from Saint-Domingue next month.'],
  ['As a lawyer from Arras', 'Of course I sign. Nobody has heard of me, and I have nothing to lose.'],
  ['The painting fooled me', 'I thought it was drawn on the spot. It was planned a year later, and never finished.'],
  ['No, I have six children', 'Courage is cheaper for bachelors.'],
  ['Yes, and I would still toast the king', 'Hardly anybody there wanted a republic. They thought that he was badly advised.'],
  ['Counting heads, not orders', 'Ninety-seven people in a hundred had one vote in three. That is my one reason.'],
  ['Could the peasants even read it?', 'In my deputy’s district most did not speak French. I am not sure whom I would be signing for.'],
  ['I changed my mind twice', 'No after the lecture, yes after the letters, and now I would like another week.'],
  ['Yes, for the salt tax', 'My source paid twenty times as much as his cousin across the river.'],
] // prettier-ignore

const regulars = [wei, helen, oliver, maya]

/**
 * The rest element gathers whatever follows the reason, so a row without answers gives an empty
 * list and a discussion with no replies.
 */
export const debate: SampleDiscussion[] = positions.map(([subject, reason, ...answers], index) => {
  // Rows start 11 hours apart, from 7 hours for the first to 238 for the last of the 22. Answers
  // shift a row by at most 4 hours, so sorting by newest post keeps the order of the table.
  const hours = 7 + index * 11
  // All answers hang directly on the opening post, each two hours after the one before. In row 0,
  // opened 7 hours ago, Wei answers at 5 hours and Helen at 3. A fourth answer there would have a
  // negative age and lie in the future.
  const replies = answers.map((text, turn) =>
    post(regulars[(index + turn) % regulars.length], hours - 2 * (turn + 1), text),
  )
  // Each row has its own author: user 101 for row 0, 106 for row 1 and 206 for the last.
  return { subject, first: post(101 + index * 5, hours, reason, ...replies) }
})
