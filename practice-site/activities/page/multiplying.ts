/** Hours, and paramecia in a drop. */
const counts = [
  [0, 3],
  [12, 6],
  [24, 11],
  [36, 25],
  [48, 47],
]

/** Plotting programs draw each digit as a path, and refer to it wherever it stands. */
const digits = [
  'M1 0h2l1 1v5l-1 1h-2l-1-1v-5z',
  'M1 1l1-1v7',
  'M0 1l1-1h2l1 1v1l-4 5h4',
  'M0 0h4l-2 3h1l1 1v2l-1 1h-2l-1-1',
  'M3 7v-7l-3 5h4',
  'M4 0h-4v3h3l1 1v2l-1 1h-3',
  'M3 0l-3 4v2l1 1h2l1-1v-1l-1-1h-3',
  'M0 0h4l-3 7',
  'M1 0h2l1 1v1l-1 1h-2l-1-1v-1zM1 3h2l1 1v2l-1 1h-2l-1-1v-2z',
]

/**
 * Hours to x in the plot: 0 gives 40, where the axes meet, and 48 gives 304, just inside the axis,
 * which ends at 315.
 */
const across = (hours: number) => 40 + hours * 5.5
/**
 * Counts to y, which grows downwards in SVG, hence the subtraction: 0 gives the base line at 190,
 * 3 gives 181 and 47 gives 49. The axis path in `plot` repeats the 40 and the 190, so change them
 * together.
 */
const up = (count: number) => 190 - count * 3

/**
 * Draws a number out of the shared digit paths, with its top left corner at `x`, `y`. The ids come
 * from positions in `digits`, which has paths for 0 to 8; the axis labels stay within these.
 */
function writeNumber(number: number, x: number, y: number): string {
  // Digits stand 7 units apart, so 48 becomes `#digit-4` at 0 and `#digit-8` at 7. The `xlink:`
  // prefix relies on the namespace declared on the `svg` element.
  const uses = [...String(number)].map(
    (digit, place) => `<use xlink:href="#digit-${digit}" x="${place * 7}"></use>`,
  )
  // The group is moved as a whole, so the digits inside need only their own offsets.
  return `<g transform="translate(${x} ${y})">${uses.join('')}</g>`
}

/**
 * Built once, while the module loads, so the tables and helpers it calls must be declared above
 * it. The markers subtract 5 because the symbol's box is 10 wide with the circle in its middle:
 * the first count lies at 40,181, so its box starts at 35,176. The label offsets of 5 and 4
 * roughly centre the numbers on their ticks. The aria-label and the answer inside `details` repeat
 * figures from `counts` and do not follow when it changes.
 */
const plot = `<svg viewBox="0 0 330 225" width="480" role="img" aria-label="From 3 paramecia to 47 in 48 hours"
    xmlns:xlink="http://www.w3.org/1999/xlink">
  <defs>
    ${digits.map((path, digit) => `<path id="digit-${digit}" d="${path}"></path>`).join('')}
    <symbol id="count" viewBox="-5 -5 10 10"><circle r="4"></circle></symbol>
  </defs>
  <path d="M40 20v170h275" fill="none" stroke="#5b6b7d"></path>
  <g fill="none" stroke="#1b2430">
    ${[0, 12, 24, 36, 48].map((hours) => writeNumber(hours, across(hours) - 5, 198)).join('')}
    ${[10, 20, 30, 40, 50].map((count) => writeNumber(count, 20, up(count) - 4)).join('')}
  </g>
  <polyline fill="none" stroke="#2f6f91" stroke-width="2"
    points="${counts.map(([hours, count]) => `${across(hours)},${up(count)}`).join(' ')}"></polyline>
  <g fill="#d9643a">
    ${counts.map(([hours, count]) => `<use href="#count" x="${across(hours) - 5}" y="${up(count) - 5}" width="10" height="10"></use>`).join('')}
  </g>
  <g font-size="11"><foreignObject x="120" y="208" width="120" height="16"><div>Hours</div></foreignObject>
  <foreignObject x="44" y="2" width="80" height="16"><div>Paramecia</div></foreignObject></g>
</svg>`

/**
 * An ordinary page, with whatever a teacher's tools put into one: formulas, a plot, an embedded file and
 * player, an image map, details, and a table that is only there for its layout.
 */
export const multiplying = (elsewhere: string) => `<!-- Checked for the spring term. -->
<p>A paramecium divides about twice a day. Begin with the <a href="#M%C3%A9thode">method</a>, or look at
the result.</p>
<h3>The rule</h3>
<p>After <math><mi>t</mi></math> hours a drop with <math><msub><mi>N</mi><mn>0</mn></msub></math> of them has</p>
<p><math display="block"><semantics><mrow><mi>N</mi><mo>=</mo><msub><mi>N</mi><mn>0</mn></msub><mo>⋅</mo><msup><mn>2</mn><mrow><mi>t</mi><mo>/</mo><mi>T</mi></mrow></msup></mrow><annotation encoding="application/x-tex">N = N_0 \\cdot 2^{t/T}</annotation></semantics></math></p>
<p>We can follow what they eat, because the yeast holds a trace of
<math><mmultiscripts><mi>C</mi><mprescripts></mprescripts><none></none><mn>14</mn></mmultiscripts></math>.</p>
<p>${plot}</p>
<details><summary>How long is <math><mi>T</mi></math> in our drop?</summary>
<p>From 3 to 47 is nearly four doublings in 48 hours: about 12 hours.</p></details>
<h3 id="Méthode">The method</h3>
<table border="0" width="100%"><tbody><tr><td>Count at eight in the morning.</td><td>Count again at eight in the evening.</td></tr></tbody></table>
<p><img src="microscope.png" alt="The parts of a microscope" width="300" height="169" usemap="#parts">
<map name="parts"><area shape="rect" coords="45,55,160,80" href="/mod/page/view.php?id=112" alt="How to change the lens">
<area shape="rect" coords="45,81,160,110" href="Counting%20sheet.pdf" alt="The sheet for your slide"></map></p>
<p><object data="Counting%20sheet.pdf" type="application/pdf" width="100%" height="300"></object></p>
<iframe src="Counting%20sheet.pdf" width="480" height="260" title="The counting sheet"></iframe>
<h3>See them swim</h3>
<iframe src="${elsewhere}/player.html" width="480" height="270" title="Paramecia" allow="fullscreen" allowfullscreen=""></iframe>
<p>The next counts are in our <a href="webcal://oakfield.example/counts.ics">calendar</a>.</p>`

/**
 * The lines of `Counting sheet.pdf`, which the page shows in three ways: as a link in the image
 * map, as an `object` and in an `iframe`.
 */
export const countingSheet = [
  'Counting sheet',
  'Date and time:',
  'Drop number:',
  'Paramecia in the drop:',
  'Counted by:',
]
