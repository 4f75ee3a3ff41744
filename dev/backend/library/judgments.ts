// Invented judgments for the search in the stand-in backend. Each case number contains the word 示例, so it can't be the
// number of a real case.

export interface Judgment {
  readonly title: string;
  /**
   * Made by `judgment` from the year and the number, so it isn't written by hand in the list.
   */
  readonly case_no: string;
  readonly court: string;
  readonly case_type: string;
  readonly document_type: string;
  /**
   * Written as year-month-day. The year must come first, because the case number takes the first
   * four characters.
   */
  readonly judgment_date: string;
  /** What the court held. */
  readonly text: string;
}

/**
 * Fills in what all samples share, and derives the case number: 101 with the date 2025-06-12
 * becomes （2025）示例民初101号. The title is marked as a sample too.
 */
const judgment = (number: number, court: string, date: string, title: string, text: string): Judgment => ({
  title: `${title}（示例）`,
  case_no: `（${date.slice(0, 4)}）示例民初${number}号`,
  court,
  case_type: '民事',
  document_type: '判决书',
  judgment_date: date,
  text,
});

/**
 * Each number is used once, which keeps the case numbers distinct. The entries have the `title`
 * and `text` that `bestMatches` needs, and there the wording decides the rank. 示例 is in all 12
 * titles, so its weight is only ln(1 + 0.5 / 12.5), about 0.04, while a pair found in a single
 * entry gets about 2.16.
 */
export const JUDGMENTS: readonly Judgment[] = [
  judgment(
    101,
    '江城区人民法院',
    '2025-06-12',
    '远山公司与晨光公司买卖合同纠纷',
    '合同约定逾期付款按日千分之三支付违约金，过分高于资金占用损失。法院以实际损失为基础，将违约金酌减至按年利率百分之六计算。',
  ),
  judgment(
    118,
    '江城区人民法院',
    '2025-09-03',
    '林某与安居公司房屋买卖合同纠纷',
    '出卖人逾期交房九十日，违约金按已付房款日万分之一计算。买受人未证明损失更高，法院不予增加违约金。',
  ),
  judgment(
    126,
    '南湖市中级人民法院',
    '2024-11-20',
    '宏远公司与众力公司承揽合同纠纷',
    '定作人迟延支付报酬，经催告后在合理期限内仍未履行，承揽人解除合同并请求赔偿损失，法院予以支持。',
  ),
  judgment(
    203,
    '南湖市中级人民法院',
    '2025-03-18',
    '周某与博雅公司劳动争议',
    '用人单位约定一年期合同、六个月试用期，超过法定上限。法院判令按试用期满月工资支付超期部分的赔偿金。',
  ),
  judgment(
    217,
    '江城区人民法院',
    '2025-01-09',
    '陈某与顺达公司劳动争议',
    '用人单位入职满三个月才补签书面劳动合同，应支付未签合同期间的二倍工资差额。',
  ),
  judgment(
    230,
    '东山县人民法院',
    '2024-08-27',
    '吴某与锦程公司劳动争议',
    '用人单位以不能胜任工作为由解除劳动合同，但没有培训或者调岗的记录，构成违法解除，应支付赔偿金。',
  ),
  judgment(
    305,
    '东山县人民法院',
    '2025-05-15',
    '赵某与钱某民间借贷纠纷',
    '借条未写还款期限。出借人催告后借款人承诺分期归还，诉讼时效中断并重新计算，借款人的时效抗辩不成立。',
  ),
  judgment(
    312,
    '江城区人民法院',
    '2025-07-30',
    '孙某与李某民间借贷纠纷',
    '原告仅提交转账记录，被告主张是合伙款项并提交了合伙协议。原告未能进一步证明借贷合意，诉讼请求被驳回。',
  ),
  judgment(
    408,
    '南湖市中级人民法院',
    '2024-12-11',
    '新桥公司与广源公司租赁合同纠纷',
    '承租人提前退租，出租人半年后才重新招租。出租人未采取适当措施防止损失扩大，扩大部分的租金损失不予支持。',
  ),
  judgment(
    419,
    '江城区人民法院',
    '2025-04-22',
    '何某与汇丰园公司定金合同纠纷',
    '开发商收取定金后将房屋另售他人，买受人请求双倍返还定金，法院予以支持。',
  ),
  judgment(
    506,
    '东山县人民法院',
    '2025-08-14',
    '安信公司与天成公司服务合同纠纷',
    '服务合同中的免责条款用小号字体印在背面，提供方未履行提示义务，该条款不成为合同的内容。',
  ),
  judgment(
    521,
    '南湖市中级人民法院',
    '2025-10-16',
    '北岭公司与启明公司建设工程合同纠纷',
    '发包人收到结算资料后逾期不答复。合同明确约定逾期视为认可，法院按承包人报送的金额认定工程价款。',
  ),
];
