/*
 * Decides which characters belong to words, and brings text into a simpler form by lower-casing it
 * or by replacing accented and decorated characters with ASCII. Characters are classified by their
 * Unicode category, with a sorted table of ranges for those whose category alone doesn't settle
 * it. Replacements come from a list that is turned into a direct lookup table on first use. The
 * two functions that change text return early for pure ASCII, and otherwise decode the UTF-8
 * character by character into a new string that then takes the place of the old one.
 */
#include <utf8proc.h>

#include "platform/base/unicode.h"
#include "tamber-index/text/words.h"

namespace tamber {
namespace {

// Characters that count as letters though their category is another: vowel signs and the like.
constexpr char32_t kOtherLetters[][2] = {
    {0x345, 0x345},     {0x5b0, 0x5bd},     {0x5bf, 0x5bf},     {0x5c1, 0x5c2},     {0x5c4, 0x5c5},
    {0x5c7, 0x5c7},     {0x610, 0x61a},     {0x64b, 0x657},     {0x659, 0x65f},     {0x670, 0x670},
    {0x6d6, 0x6dc},     {0x6e1, 0x6e4},     {0x6e7, 0x6e8},     {0x6ed, 0x6ed},     {0x711, 0x711},
    {0x730, 0x73f},     {0x7a6, 0x7b0},     {0x816, 0x817},     {0x81b, 0x823},     {0x825, 0x827},
    {0x829, 0x82c},     {0x8d4, 0x8df},     {0x8e3, 0x8e9},     {0x8f0, 0x903},     {0x93a, 0x93b},
    {0x93e, 0x94c},     {0x94e, 0x94f},     {0x955, 0x957},     {0x962, 0x963},     {0x981, 0x983},
    {0x9be, 0x9c4},     {0x9c7, 0x9c8},     {0x9cb, 0x9cc},     {0x9d7, 0x9d7},     {0x9e2, 0x9e3},
    {0xa01, 0xa03},     {0xa3e, 0xa42},     {0xa47, 0xa48},     {0xa4b, 0xa4c},     {0xa51, 0xa51},
    {0xa70, 0xa71},     {0xa75, 0xa75},     {0xa81, 0xa83},     {0xabe, 0xac5},     {0xac7, 0xac9},
    {0xacb, 0xacc},     {0xae2, 0xae3},     {0xafa, 0xafc},     {0xb01, 0xb03},     {0xb3e, 0xb44},
    {0xb47, 0xb48},     {0xb4b, 0xb4c},     {0xb56, 0xb57},     {0xb62, 0xb63},     {0xb82, 0xb82},
    {0xbbe, 0xbc2},     {0xbc6, 0xbc8},     {0xbca, 0xbcc},     {0xbd7, 0xbd7},     {0xc00, 0xc03},
    {0xc3e, 0xc44},     {0xc46, 0xc48},     {0xc4a, 0xc4c},     {0xc55, 0xc56},     {0xc62, 0xc63},
    {0xc81, 0xc83},     {0xcbe, 0xcc4},     {0xcc6, 0xcc8},     {0xcca, 0xccc},     {0xcd5, 0xcd6},
    {0xce2, 0xce3},     {0xd00, 0xd03},     {0xd3e, 0xd44},     {0xd46, 0xd48},     {0xd4a, 0xd4c},
    {0xd57, 0xd57},     {0xd62, 0xd63},     {0xd81, 0xd83},     {0xdcf, 0xdd4},     {0xdd6, 0xdd6},
    {0xdd8, 0xddf},     {0xdf2, 0xdf3},     {0xe31, 0xe31},     {0xe34, 0xe3a},     {0xe4d, 0xe4d},
    {0xeb1, 0xeb1},     {0xeb4, 0xeb9},     {0xebb, 0xebc},     {0xecd, 0xecd},     {0xf71, 0xf81},
    {0xf8d, 0xf97},     {0xf99, 0xfbc},     {0x102b, 0x1036},   {0x1038, 0x1038},   {0x103b, 0x103e},
    {0x1056, 0x1059},   {0x105e, 0x1060},   {0x1062, 0x1064},   {0x1067, 0x106d},   {0x1071, 0x1074},
    {0x1082, 0x108d},   {0x108f, 0x108f},   {0x109a, 0x109d},   {0x1712, 0x1713},   {0x1732, 0x1733},
    {0x1752, 0x1753},   {0x1772, 0x1773},   {0x17b6, 0x17c8},   {0x1885, 0x1886},   {0x18a9, 0x18a9},
    {0x1920, 0x192b},   {0x1930, 0x1938},   {0x1a17, 0x1a1b},   {0x1a55, 0x1a5e},   {0x1a61, 0x1a74},
    {0x1abf, 0x1ac0},   {0x1acc, 0x1ace},   {0x1b00, 0x1b04},   {0x1b35, 0x1b43},   {0x1b80, 0x1b82},
    {0x1ba1, 0x1ba9},   {0x1bac, 0x1bad},   {0x1be7, 0x1bf1},   {0x1c24, 0x1c36},   {0x1de7, 0x1df4},
    {0x24b6, 0x24e9},   {0x2de0, 0x2dff},   {0xa674, 0xa67b},   {0xa69e, 0xa69f},   {0xa802, 0xa802},
    {0xa80b, 0xa80b},   {0xa823, 0xa827},   {0xa880, 0xa881},   {0xa8b4, 0xa8c3},   {0xa8c5, 0xa8c5},
    {0xa8ff, 0xa8ff},   {0xa926, 0xa92a},   {0xa947, 0xa952},   {0xa980, 0xa983},   {0xa9b4, 0xa9bf},
    {0xa9e5, 0xa9e5},   {0xaa29, 0xaa36},   {0xaa43, 0xaa43},   {0xaa4c, 0xaa4d},   {0xaa7b, 0xaa7d},
    {0xaab0, 0xaab0},   {0xaab2, 0xaab4},   {0xaab7, 0xaab8},   {0xaabe, 0xaabe},   {0xaaeb, 0xaaef},
    {0xaaf5, 0xaaf5},   {0xabe3, 0xabea},   {0xfb1e, 0xfb1e},   {0x10376, 0x1037a}, {0x10a01, 0x10a03},
    {0x10a05, 0x10a06}, {0x10a0c, 0x10a0f}, {0x10d24, 0x10d27}, {0x10eab, 0x10eac}, {0x11000, 0x11002},
    {0x11038, 0x11045}, {0x11073, 0x11074}, {0x11082, 0x11082}, {0x110b0, 0x110b8}, {0x110c2, 0x110c2},
    {0x11100, 0x11102}, {0x11127, 0x11132}, {0x11145, 0x11146}, {0x11180, 0x11182}, {0x111b3, 0x111bf},
    {0x111ce, 0x111cf}, {0x1122c, 0x11234}, {0x11237, 0x11237}, {0x1123e, 0x1123e}, {0x112df, 0x112e8},
    {0x11300, 0x11303}, {0x1133e, 0x11344}, {0x11347, 0x11348}, {0x1134b, 0x1134c}, {0x11357, 0x11357},
    {0x11362, 0x11363}, {0x11435, 0x11441}, {0x11443, 0x11445}, {0x114b0, 0x114c1}, {0x115af, 0x115b5},
    {0x115b8, 0x115be}, {0x115dc, 0x115dd}, {0x11630, 0x1163e}, {0x11640, 0x11640}, {0x116ab, 0x116b5},
    {0x1171d, 0x1172a}, {0x1182c, 0x11838}, {0x11930, 0x11935}, {0x11937, 0x11938}, {0x1193b, 0x1193c},
    {0x11940, 0x11940}, {0x11942, 0x11942}, {0x119d1, 0x119d7}, {0x119da, 0x119df}, {0x119e4, 0x119e4},
    {0x11a01, 0x11a0a}, {0x11a35, 0x11a39}, {0x11a3b, 0x11a3e}, {0x11a51, 0x11a5b}, {0x11a8a, 0x11a97},
    {0x11c2f, 0x11c36}, {0x11c38, 0x11c3e}, {0x11c92, 0x11ca7}, {0x11ca9, 0x11cb6}, {0x11d31, 0x11d36},
    {0x11d3a, 0x11d3a}, {0x11d3c, 0x11d3d}, {0x11d3f, 0x11d41}, {0x11d43, 0x11d43}, {0x11d47, 0x11d47},
    {0x11d8a, 0x11d8e}, {0x11d90, 0x11d91}, {0x11d93, 0x11d96}, {0x11ef3, 0x11ef6}, {0x16f4f, 0x16f4f},
    {0x16f51, 0x16f87}, {0x16f8f, 0x16f92}, {0x16ff0, 0x16ff1}, {0x1bc9e, 0x1bc9e}, {0x1e000, 0x1e006},
    {0x1e008, 0x1e018}, {0x1e01b, 0x1e021}, {0x1e023, 0x1e024}, {0x1e026, 0x1e02a}, {0x1e947, 0x1e947},
    {0x1f130, 0x1f149}, {0x1f150, 0x1f169}, {0x1f170, 0x1f189},
};

// One replacement and all characters that get it. Case is kept: É becomes E, and é becomes e.
struct Folding {
  // May be longer than one character, as "ss" for ß or "(10)" for ⑽.
  std::string_view ascii;
  // folding_table() takes each UTF-16 unit for a whole character, so only characters below U+10000
  // can be listed here; others would be split into two surrogates.
  std::u16string_view characters;
};
// The mapping of Apache Lucene's ASCII folding filter (Apache License 2.0), which search engines agree on.
constexpr Folding kFoldings[] = {
    {"A", u"ÀÁÂÃÄÅĀĂĄƏǍǞǠǺȀȂȦȺᴀḀẠẢẤẦẨẪẬẮẰẲẴẶⒶＡ"},
    {"a", u"àáâãäåāăąǎǟǡǻȁȃȧɐəɚᶏᶕḁẚạảấầẩẫậắằẳẵặₐₔⓐⱥⱯａ"},
    {"AA", u"Ꜳ"},
    {"AE", u"ÆǢǼᴁ"},
    {"AO", u"Ꜵ"},
    {"AU", u"Ꜷ"},
    {"AV", u"ꜸꜺ"},
    {"AY", u"Ꜽ"},
    {"(a)", u"⒜"},
    {"aa", u"ꜳ"},
    {"ae", u"æǣǽᴂ"},
    {"ao", u"ꜵ"},
    {"au", u"ꜷ"},
    {"av", u"ꜹꜻ"},
    {"ay", u"ꜽ"},
    {"B", u"ƁƂɃʙᴃḂḄḆⒷＢ"},
    {"b", u"ƀƃɓᵬᶀḃḅḇⓑｂ"},
    {"(b)", u"⒝"},
    {"C", u"ÇĆĈĊČƇȻʗᴄḈⒸＣ"},
    {"c", u"çćĉċčƈȼɕḉↄⓒꜾꜿｃ"},
    {"(c)", u"⒞"},
    {"D", u"ÐĎĐƉƊƋᴅᴆḊḌḎḐḒⒹꝹＤ"},
    {"d", u"ðďđƌȡɖɗᵭᶁᶑḋḍḏḑḓⓓꝺｄ"},
    {"DZ", u"ǄǱ"},
    {"Dz", u"ǅǲ"},
    {"(d)", u"⒟"},
    {"db", u"ȸ"},
    {"dz", u"ǆǳʣʥ"},
    {"E", u"ÈÉÊËĒĔĖĘĚƎƐȄȆȨɆᴇḔḖḘḚḜẸẺẼẾỀỂỄỆⒺⱻＥ"},
    {"e", u"èéêëēĕėęěǝȅȇȩɇɘɛɜɝɞʚᴈᶒᶓᶔḕḗḙḛḝẹẻẽếềểễệₑⓔⱸｅ"},
    {"(e)", u"⒠"},
    {"F", u"ƑḞⒻꜰꝻꟻＦ"},
    {"f", u"ƒᵮᶂḟẛⓕꝼｆ"},
    {"(f)", u"⒡"},
    {"ff", u"ﬀ"},
    {"ffi", u"ﬃ"},
    {"ffl", u"ﬄ"},
    {"fi", u"ﬁ"},
    {"fl", u"ﬂ"},
    {"G", u"ĜĞĠĢƓǤǥǦǧǴɢʛḠⒼꝽꝾＧ"},
    {"g", u"ĝğġģǵɠɡᵷᵹᶃḡⓖꝿｇ"},
    {"(g)", u"⒢"},
    {"H", u"ĤĦȞʜḢḤḦḨḪⒽⱧⱵＨ"},
    {"h", u"ĥħȟɥɦʮʯḣḥḧḩḫẖⓗⱨⱶｈ"},
    {"HV", u"Ƕ"},
    {"(h)", u"⒣"},
    {"hv", u"ƕ"},
    {"I", u"ÌÍÎÏĨĪĬĮİƖƗǏȈȊɪᵻḬḮỈỊⒾꟾＩ"},
    {"i", u"ìíîïĩīĭįıǐȉȋɨᴉᵢᵼᶖḭḯỉịⁱⓘｉ"},
    {"IJ", u"Ĳ"},
    {"(i)", u"⒤"},
    {"ij", u"ĳ"},
    {"J", u"ĴɈᴊⒿＪ"},
    {"j", u"ĵǰȷɉɟʄʝⓙⱼｊ"},
    {"(j)", u"⒥"},
    {"K", u"ĶƘǨᴋḰḲḴⓀⱩꝀꝂꝄＫ"},
    {"k", u"ķƙǩʞᶄḱḳḵⓚⱪꝁꝃꝅｋ"},
    {"(k)", u"⒦"},
    {"L", u"ĹĻĽĿŁȽʟᴌḶḸḺḼⓁⱠⱢꝆꝈꞀＬ"},
    {"l", u"ĺļľŀłƚȴɫɬɭᶅḷḹḻḽⓛⱡꝇꝉꞁｌ"},
    {"LJ", u"Ǉ"},
    {"LL", u"Ỻ"},
    {"Lj", u"ǈ"},
    {"(l)", u"⒧"},
    {"lj", u"ǉ"},
    {"ll", u"ỻ"},
    {"ls", u"ʪ"},
    {"lz", u"ʫ"},
    {"M", u"ƜᴍḾṀṂⓂⱮꟽꟿＭ"},
    {"m", u"ɯɰɱᵯᶆḿṁṃⓜｍ"},
    {"(m)", u"⒨"},
    {"N", u"ÑŃŅŇŊƝǸȠɴᴎṄṆṈṊⓃＮ"},
    {"n", u"ñńņňŉŋƞǹȵɲɳᵰᶇṅṇṉṋⁿⓝｎ"},
    {"NJ", u"Ǌ"},
    {"Nj", u"ǋ"},
    {"(n)", u"⒩"},
    {"nj", u"ǌ"},
    {"O", u"ÒÓÔÕÖØŌŎŐƆƟƠǑǪǬǾȌȎȪȬȮȰᴏᴐṌṎṐṒỌỎỐỒỔỖỘỚỜỞỠỢⓄꝊꝌＯ"},
    {"o", u"òóôõöøōŏőơǒǫǭǿȍȏȫȭȯȱɔɵᴖᴗᶗṍṏṑṓọỏốồổỗộớờởỡợₒⓞⱺꝋꝍｏ"},
    {"OE", u"Œɶ"},
    {"OO", u"Ꝏ"},
    {"OU", u"Ȣᴕ"},
    {"(o)", u"⒪"},
    {"oe", u"œᴔ"},
    {"oo", u"ꝏ"},
    {"ou", u"ȣ"},
    {"P", u"ƤᴘṔṖⓅⱣꝐꝒꝔＰ"},
    {"p", u"ƥᵱᵽᶈṕṗⓟꝑꝓꝕꟼｐ"},
    {"(p)", u"⒫"},
    {"Q", u"ɊⓆꝖꝘＱ"},
    {"q", u"ĸɋʠⓠꝗꝙｑ"},
    {"(q)", u"⒬"},
    {"qp", u"ȹ"},
    {"R", u"ŔŖŘȐȒɌʀʁᴙᴚṘṚṜṞⓇⱤꝚꞂＲ"},
    {"r", u"ŕŗřȑȓɍɼɽɾɿᵣᵲᵳᶉṙṛṝṟⓡꝛꞃｒ"},
    {"(r)", u"⒭"},
    {"S", u"ŚŜŞŠȘṠṢṤṦṨⓈꜱꞅＳ"},
    {"s", u"śŝşšſșȿʂᵴᶊṡṣṥṧṩẜẝⓢꞄｓ"},
    {"SS", u"ẞ"},
    {"(s)", u"⒮"},
    {"ss", u"ß"},
    {"st", u"ﬆ"},
    {"T", u"ŢŤŦƬƮȚȾᴛṪṬṮṰⓉꞆＴ"},
    {"t", u"ţťŧƫƭțȶʇʈᵵṫṭṯṱẗⓣⱦｔ"},
    {"TH", u"ÞꝦ"},
    {"TZ", u"Ꜩ"},
    {"(t)", u"⒯"},
    {"tc", u"ʨ"},
    {"th", u"þᵺꝧ"},
    {"ts", u"ʦ"},
    {"tz", u"ꜩ"},
    {"U", u"ÙÚÛÜŨŪŬŮŰŲƯǓǕǗǙǛȔȖɄᴜᵾṲṴṶṸṺỤỦỨỪỬỮỰⓊＵ"},
    {"u", u"ùúûüũūŭůűųưǔǖǘǚǜȕȗʉᵤᶙṳṵṷṹṻụủứừửữựⓤｕ"},
    {"(u)", u"⒰"},
    {"ue", u"ᵫ"},
    {"V", u"ƲɅᴠṼṾỼⓋꝞꝨＶ"},
    {"v", u"ʋʌᵥᶌṽṿⓥⱱⱴꝟｖ"},
    {"VY", u"Ꝡ"},
    {"(v)", u"⒱"},
    {"vy", u"ꝡ"},
    {"W", u"ŴǷᴡẀẂẄẆẈⓌⱲＷ"},
    {"w", u"ŵƿʍẁẃẅẇẉẘⓦⱳｗ"},
    {"(w)", u"⒲"},
    {"X", u"ẊẌⓍＸ"},
    {"x", u"ᶍẋẍₓⓧｘ"},
    {"(x)", u"⒳"},
    {"Y", u"ÝŶŸƳȲɎʏẎỲỴỶỸỾⓎＹ"},
    {"y", u"ýÿŷƴȳɏʎẏẙỳỵỷỹỿⓨｙ"},
    {"(y)", u"⒴"},
    {"Z", u"ŹŻŽƵȜȤᴢẐẒẔⓏⱫꝢＺ"},
    {"z", u"źżžƶȝȥɀʐʑᵶᶎẑẓẕⓩⱬꝣｚ"},
    {"(z)", u"⒵"},
    {"0", u"⁰₀⓪⓿０"},
    {"1", u"¹₁①⓵❶➀➊１"},
    {"1.", u"⒈"},
    {"(1)", u"⑴"},
    {"2", u"²₂②⓶❷➁➋２"},
    {"2.", u"⒉"},
    {"(2)", u"⑵"},
    {"3", u"³₃③⓷❸➂➌３"},
    {"3.", u"⒊"},
    {"(3)", u"⑶"},
    {"4", u"⁴₄④⓸❹➃➍４"},
    {"4.", u"⒋"},
    {"(4)", u"⑷"},
    {"5", u"⁵₅⑤⓹❺➄➎５"},
    {"5.", u"⒌"},
    {"(5)", u"⑸"},
    {"6", u"⁶₆⑥⓺❻➅➏６"},
    {"6.", u"⒍"},
    {"(6)", u"⑹"},
    {"7", u"⁷₇⑦⓻❼➆➐７"},
    {"7.", u"⒎"},
    {"(7)", u"⑺"},
    {"8", u"⁸₈⑧⓼❽➇➑８"},
    {"8.", u"⒏"},
    {"(8)", u"⑻"},
    {"9", u"⁹₉⑨⓽❾➈➒９"},
    {"9.", u"⒐"},
    {"(9)", u"⑼"},
    {"10", u"⑩⓾❿➉➓"},
    {"10.", u"⒑"},
    {"(10)", u"⑽"},
    {"11", u"⑪⓫"},
    {"11.", u"⒒"},
    {"(11)", u"⑾"},
    {"12", u"⑫⓬"},
    {"12.", u"⒓"},
    {"(12)", u"⑿"},
    {"13", u"⑬⓭"},
    {"13.", u"⒔"},
    {"(13)", u"⒀"},
    {"14", u"⑭⓮"},
    {"14.", u"⒕"},
    {"(14)", u"⒁"},
    {"15", u"⑮⓯"},
    {"15.", u"⒖"},
    {"(15)", u"⒂"},
    {"16", u"⑯⓰"},
    {"16.", u"⒗"},
    {"(16)", u"⒃"},
    {"17", u"⑰⓱"},
    {"17.", u"⒘"},
    {"(17)", u"⒄"},
    {"18", u"⑱⓲"},
    {"18.", u"⒙"},
    {"(18)", u"⒅"},
    {"19", u"⑲⓳"},
    {"19.", u"⒚"},
    {"(19)", u"⒆"},
    {"20", u"⑳⓴"},
    {"20.", u"⒛"},
    {"(20)", u"⒇"},
    {"\"", u"«»“”„″‶❝❞❮❯＂"},
    {"'", u"‘’‚‛′‵‹›❛❜＇"},
    {"-", u"‐‑‒–—⁻₋－"},
    {"[", u"⁅❲［"},
    {"]", u"⁆❳］"},
    {"(", u"⁽₍❨❪（"},
    {"((", u"⸨"},
    {")", u"⁾₎❩❫）"},
    {"))", u"⸩"},
    {"<", u"❬❰＜"},
    {">", u"❭❱＞"},
    {"{", u"❴｛"},
    {"}", u"❵｝"},
    {"+", u"⁺₊＋"},
    {"=", u"⁼₌＝"},
    {"!", u"！"},
    {"!!", u"‼"},
    {"!?", u"⁉"},
    {"#", u"＃"},
    {"$", u"＄"},
    {"%", u"⁒％"},
    {"&", u"＆"},
    {"*", u"⁎＊"},
    {",", u"，"},
    {".", u"．"},
    {"/", u"⁄／"},
    {":", u"："},
    {";", u"⁏；"},
    {"?", u"？"},
    {"??", u"⁇"},
    {"?!", u"⁈"},
    {"@", u"＠"},
    {"\\", u"＼"},
    {"^", u"‸＾"},
    {"_", u"＿"},
    {"~", u"⁓～"},
};

// For each character below U+10000, the number of its folding, counted from 1.
const std::vector<uint8_t>& folding_table() {
  // Built by the first caller, while other threads that arrive meanwhile wait. It is never
  // deleted, so the reference stays valid until the process ends, even while static objects are
  // destroyed.
  static const auto* const table = [] {
    // One byte for each character, 64 KiB in all. All start at 0, which means that there is no
    // folding.
    auto* numbers = new std::vector<uint8_t>(0x10000);
    // À is in the first entry, so its number is 1, and fold_to_ascii() gets back to that entry
    // with kFoldings[1 - 1]. If a character were listed twice, the later entry would win.
    for (size_t i = 0; i < std::size(kFoldings); ++i)
      for (char16_t character : kFoldings[i].characters) (*numbers)[character] = static_cast<uint8_t>(i + 1);
    return numbers;
  }();
  return *table;
}
// Numbers start at 1 and must fit into a byte, so 255 entries are the limit. The number of a 256th
// would wrap around to 0 and read as no folding.
static_assert(std::size(kFoldings) < 256);

// True for empty text as well. The cast matters where char is signed: a byte such as 0xC3 would be
// negative there and pass as less than 0x80.
bool is_ascii(std::string_view text) {
  return std::ranges::all_of(text, [](char c) { return static_cast<unsigned char>(c) < 0x80; });
}

}  // namespace

// Letters and numbers of all scripts count, as do the marks and symbols listed in kOtherLetters;
// other characters don't.
bool is_word_character(char32_t character) {
  // ASCII is decided here without asking utf8proc, as it makes up much of many texts.
  if (character < 0x80) return is_letter(character) || (character >= '0' && character <= '9');
  switch (utf8proc_category(static_cast<utf8proc_int32_t>(character))) {
    case UTF8PROC_CATEGORY_LU:
    case UTF8PROC_CATEGORY_LL:
    case UTF8PROC_CATEGORY_LT:
    case UTF8PROC_CATEGORY_LM:
    case UTF8PROC_CATEGORY_LO:
    case UTF8PROC_CATEGORY_ND:
    case UTF8PROC_CATEGORY_NL:
    case UTF8PROC_CATEGORY_NO: return true;
    // Marks and symbols are mixed categories: a vowel sign is part of a word, an emoji isn't. The
    // table decides for each character.
    case UTF8PROC_CATEGORY_MN:
    case UTF8PROC_CATEGORY_MC:
    case UTF8PROC_CATEGORY_SO: {
      // Finds the first range that ends at or after the character, the only one that can contain
      // it. This needs the table to be in ascending order without overlaps, so new ranges must go
      // in at their place.
      const auto* range = std::ranges::lower_bound(kOtherLetters, character, {}, [](auto& r) { return r[1]; });
      // Ⓐ (U+24B6) begins the range that it finds and counts. ⒜ (U+249C) finds the same range but
      // lies before it, so it doesn't. For characters after U+1F189, such as most emoji, there is
      // no range at all, which has to be checked before the range is read.
      return range != std::end(kOtherLetters) && (*range)[0] <= character;
    }
    default: return false;
  }
}

// Changes the text in place. Its length in bytes may change, so offsets into the old text don't
// hold for the new one.
void lower_case(std::string& text) {
  // ASCII letters keep their length, so they can be overwritten where they are, without a second
  // string.
  if (is_ascii(text)) {
    for (char& c : text) c = ascii_lower(c);
    return;
  }
  // A separate string, because a lower-case character can take more bytes than the original: İ has
  // two, while i with U+0307 has three. Writing into the text itself could overwrite bytes that
  // are yet to be read.
  std::string lower;
  // There is no step in the loop header, as next_character() moves the position past the character
  // that it decodes.
  for (size_t at = 0; at < text.size();) {
    char32_t character = next_character(text, at);
    // The only character that becomes two.
    if (character == U'\u0130')
      lower += "i\u0307";
    else
      append_character(lower, to_lower(character));
  }
  text = std::move(lower);
}

// Replaces each character that has a folding, so that "straße" becomes "strasse". Those without
// one are kept, so the result may still contain characters outside ASCII, such as Chinese ones.
void fold_to_ascii(std::string& text) {
  // ASCII characters have no foldings, so such text is left as it is and the table isn't even
  // built for it.
  if (is_ascii(text)) return;
  const auto& table = folding_table();
  std::string folded;
  for (size_t at = 0; at < text.size();) {
    char32_t character = next_character(text, at);
    // The table ends at U+FFFF, so characters above that must not be looked up and count as having
    // no folding. The number 0 leads to the branch that copies the character.
    if (uint8_t folding = character < table.size() ? table[character] : 0)
      folded += kFoldings[folding - 1].ascii;
    else
      append_character(folded, character);
  }
  // The text is replaced only at the end, since the loop reads from it until then.
  text = std::move(folded);
}

}  // namespace tamber
