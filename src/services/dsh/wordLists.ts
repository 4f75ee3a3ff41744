// Finds the words to mask in a list, or in the names and data of the parties copied from a document. Titles,
// punctuation and line breaks separate words. Words that are common in every document are left out.

/**
 * Words that form titles with 人, 方, 者, 单位 or 机关 (收货人, 用工单位), or with a title of the next two tables
 * (反诉原告).
 * Don't add words that are also given names, such as 建设: in 李建设律师, the title would then include 建设.
 */
const TITLE_STEMS = `
  被 副 申请 反诉 起诉 上诉 申诉 自诉 公诉 投诉 答辩 诉讼 仲裁 执行 协助 异议 复议 案外 代理 代表 辩护 见证 公证 鉴定
  评估 翻译 清算 破产 管理 举报 报案 被害 受害 侵权 嫌疑 犯罪 现场 监护 遗嘱 立遗嘱 遗产 赠与 受赠 抚养 扶养 赡养 联系
  经办 负责 控制 当事 介绍 担保 保证 连带 责任 赔偿 补偿 义务 权利 债权 债务 抵押 抵押权 质押 出质 质权 所有 所有权
  使用 专利权 著作权 商标权 出租 承租 转让 受让 出让 出卖 买受 购买 购房 收购 采购 供货 出借 借款 贷款 还款 委托 受托
  发包 承包 分包 转包 承揽 定作 托运 收货 发货 收件 寄件 保管 居间 中介 合伙 投资 融资 出资 代持 发起 创始 发行 持有
  收款 付款 汇款 出票 持票 保险 投保 受益 招标 投标 中标 拍卖 竞买 设计 施工 监理 咨询 服务 经营 劳务 劳动 用人 用工
  派遣 工作 财务 人事 项目 技术 业务 法律 实习 买卖 租赁 房屋 商品房 物业 工程 建设工程 股权 原审 一审 二审 再审 法定
  指定 授权 共同 实际 首席 有限 普通 执行事务 紧急 客户 提供 第一 第二 第三 民事 刑事 行政 附带`;
/** Behind a surname, these titles belong to the name: 张先生, 陈律师. */
const TITLES_BEHIND_SURNAMES = `
  先生 女士 副?总?经理 总监 副?主任 律师 法官 检察官 医生 医师 老师 会计(?!师) 代表(?!处) 爷爷 奶奶 外公 外婆(?!家)
  哥哥 姐姐 叔叔 阿姨 舅舅 姑姑 司机(?!动车)`;
/** Other titles and labels. Each title separates words like a comma: 原告张三诉被告李四 gives 张三 and 李四. */
const TITLES = `
  原告 原告人(?!民) 被告 被告人(?!民) 被告单位 [甲乙丙丁买卖供需男女对我双]方 死者 伤者 患者 证人 继承人 承运人 许可人 许可方
  合作方 建设单位 建设方 罪犯 同案犯 雇主 雇员 员工 车主 户主 业主 供应商 经销商 开发商 审判长 审判员 书记员 仲裁员
  (?:人民)?陪审员 检察员 法官助理 董事长? 监事 股东 学生 家长 驾驶人 驾驶员 丈夫 妻子 配偶 前夫 前妻 老公 老婆 父亲
  母亲 爸爸 妈妈 儿子 女儿(?!童) 长子 长女 次子 次女 子女 弟弟 妹妹 婚生子 婚生女
  [之其](?:[妻夫父母子女]|[兄哥弟姐妹]{1,2}) 夫妇 夫妻 姓名 户名 名称 全称 简称 以下简称 以下称 下称 曾用名 原名(?!誉)
  化名 别名 又名 本名 真名 笔名 网名 昵称 绰号 性别 出生于? 电话 手机 微信号? 身份证件? 护照 车牌号 地址 住址 住所地?
  居住地 户籍地 户籍所在地 营业场所 经营场所 调解员 签字 签名 签章 盖章 法人 的名字
  关于(?!.(?:[和与及诉因]|(?!\\p{L}))) 申请(?:执行|宣告|撤销|确认)`;
/** The first words of causes of action and crimes. Words of the first table begin others: 委托合同纠纷. */
const CAUSE_STARTS = `
  生命权 健康权 身体权 名誉权 肖像权 姓名权 隐私权 个人信息 监护权 探望权 知情权 追偿权 追索 代位 撤销 确认
  请求变更公司 请求 变更 离婚 婚约 婚姻 夫妻 同居 亲子 分家 析产 继承 遗赠 相邻 排除 返还 恢复 财产 人身 物权 共有
  占有 土地 农村 宅基地 建设用地 居住权 建筑物 车位 车辆 机动车 非机动车 交通 加工 装饰 装修 运输 公路 海上 货物 仓储
  行纪 教育 培训 旅游 医疗 电信 供用 金融 民间 小额 信用卡 银行卡 储蓄 典当 快递 网络 餐饮 家政 演出 广告 特许
  不当得利 无因 缔约 悬赏 定金 押金 保理 商标 专利 商业 侵害 损害 不正当竞争 虚假 仿冒 垄断 经济补偿 竞业 工伤
  社会保险 生育 聘用 公司(?:决议|解散|盈余|增资|减资|设立|证照) (?:损害|变更|伪造)公司 公共场所 追收 对外 票据 证券
  期货 信托 意外 违反 产品 饲养 物件 噪声 环境 触电 高空 船舶 船员 民用 资格 涉嫌 犯 盗窃 诈骗 合同诈骗 危险 故意 过失
  寻衅 开设 帮助 掩饰 隐瞒 抢劫 抢夺 强奸 强制 非法 绑架 拐卖 敲诈 职务 挪用 贪污 受贿 行贿 单位 滥用 玩忽 集资 组织
  虚开 生产 销售 侵犯 贩卖 走私 容留 赌博 聚众 妨害 袭警 拒不 放火 失火 以危险 伪造 窝藏 包庇 重婚 虐待 诬告 滥伐 污染
  重大 洗钱 串通 骗取 偷越 帮信 掩隐 涉黑 涉恶 取保候审 认罪认罚`;
/** The ends of causes of action and of the titles of cases: 租赁合同纠纷一案, 一审民事判决书. */
const CASE_ENDS = `
  纠纷 争议 合同(?!能源|节能|管理|诈骗) 离婚 死亡 民间借贷 损害赔偿 之诉 一案
  (?:判决|裁定|调解|裁决|决定|通知|申请|意见|具结)书 (?:[起上]诉|答辩)状 意见 辩护词 代理词`;
/** The first characters of most people's names. */
const SURNAMES = `
  王李张刘陈杨黄吴赵周徐孙林马朱胡郭高何郑罗梁谢宋冯许唐韩邓彭蔡曹曾袁田潘董于杜蒋肖程余吕魏叶苏丁任沈姜卢姚崔范钟陆
  汪谭廖石金贾方夏付韦邹熊秦孟邱白江侯薛尹闫段雷贺黎龙毛邵顾陶史钱赖严武龚万郝温戴常向洪覃欧汤孔施莫牛康文葛邢代安樊
  伍齐庞申易倪聂颜乔章岳鲁殷耿焦柳兰左傅翟甘庄关俞骆祝童阮涂蓝季纪符谷詹包凌舒毕单曲苗柯尚路宁霍盛辛成梅翁裴冉华靳管
  游蒙祁房鲍喻屈柴滕候时饶蒲司艾牟阳席解古穆`;
const LONG_SURNAMES = '欧阳 司马 上官 诸葛 慕容 司徒 东方 皇甫 令狐 夏侯 尉迟 公孙';
/** Places with which organisations' names begin. Some look like a person's name: 江苏. */
const PLACES = `
  江苏 江西 苏州 常州 温州 郑州 沈阳 武汉 安徽 成都 宁波 宁夏 兰州 金华 唐山 石家庄 张家口 张家港 徐州 甘肃
  上海 北京 天津 重庆 广东 广州 深圳 浙江 杭州 南京 山东 青岛 河南 河北 湖北 湖南 福建 厦门 四川 陕西 西安`;
/** The ends of organisations' names. */
const ORGANISATION_ENDS = `
  公司 集团 科技 银行 [支分商]行 [委协商工]会 基金会 医院 法院 检察院 学院 政府 局 厂 店 所(?![有得]) 部 [作联]社 中心
  大学 [中小]学 学校 幼儿园 办事处 小区 超市 [支大]队`;
/** Words that end a name: 张三的, 远山公司向. */
const WORDS_BEHIND_NAMES = '和 与 及 跟 的 对(?!外) 向 于 系(?![统列]) 不服 申请 共同 伙同';
/** Words that need no masking, alone or combined (合同金额). Longer names that contain them are masked: 远山公司. */
const COMMON = `
  男 女 人 员 该 车辆 机动车 材料 产品 销售 [汉回满藏壮苗彝侗瑶白傣黎]族 土家族 蒙古族 维吾尔族 民族 日期 时间 年龄
  籍贯 小学 初中 中专 大专 大学 本科 学历 文化 职业 职务 岗位 部门 工资 入职 离职 农民 工人 退休 无业 务工 职员 职工
  老板 局长 院长 校长 所长 厂长 父子 兄弟 朋友 公司 企业 单位 个体工商户 股份 号 证 书 状 号码 账号 卡号 税号
  纳税人识别号 证件 执业 营业 执照 专利 邮箱 邮编 传真 网址 送达 家庭 信用 代码 居民 身份 统一 社会 注册 资本 认缴
  实缴 成立 登记 机关 范围 期限 类型 开户 开户行 银行 方式 权限 案号 案由 开庭 地点 协议 编号 产权 账户 签订 金额
  人民币 万元 元 已付 未付 合计 序号 备注 本金 利息 租金 用途 转账 面积 关系 性质 情况 事项 请求 欠款 开发 标的 目标
  本人 同上 审查 审判监督 Tel Mobile Address`;
/** Returns a pattern for any word of the table. The words are sorted in reverse, so that 被告人 is tried before 被告. */
const anyOf = (table: string) => `(?:${table.trim().split(/\s+/).sort().reverse().join('|')})`;

const createPattern = (...parts: readonly string[]) => new RegExp(parts.join(''), 'gu');

const SURNAME = `(?:${anyOf(LONG_SURNAMES)}|[${SURNAMES.replace(/\s/g, '')}])`;
/** Matches a surname with a given name or a short title. */
const PERSON = String.raw`(?!${anyOf(PLACES)})${SURNAME}\p{L}{1,2}`;
const ORGANISATION_END = anyOf(ORGANISATION_ENDS);
/** Matches a short name at the end of a word, but not an organisation such as 和平饭店. */
const LAST_SHORT_NAME = String.raw`\p{L}{2,4}(?<!${ORGANISATION_END})(?![\p{L}\d])`;
/** Doesn't match before the 和 of 马建和律师 and 马建和与李四. */
const NOT_BEFORE_END_OF_NAME = String.raw`(?![和与及](?:${anyOf(TITLES_BEHIND_SURNAMES)}(?!\p{L})|[与及诉]|(?!\p{L})))`;
/** Behind a title, these words show that it belongs to an organisation's name: 律师协会, 劳动争议仲裁院. */
const NOT_BEFORE_ORGANISATION_TAIL = '(?!委员会|协会|事务所|仲裁[委院]|调解委)';

/** Matches a title with the characters that may stand beside it: 及其法定代理人, 和实际控制人, 被告一李四, 保证人为张三. */
const createTitlePattern = (titles: string) =>
  createPattern(
    `${NOT_BEFORE_END_OF_NAME}因?(?:[和与及][其他她]?|[诉的系])?${anyOf(TITLE_STEMS)}{0,4}`,
    `(?:${anyOf(TITLE_STEMS)}(?:人员?(?![民力事])|方|者|单位|机关)|${anyOf(titles)})`,
    `${NOT_BEFORE_ORGANISATION_TAIL}[一二三四五为诉]?`,
  );
const TITLE = createTitlePattern(TITLES);
/** Matches 律师 and similar titles, but not in 陈律师. */
const TITLE_WITHOUT_SURNAME = createPattern(
  createTitlePattern(TITLES_BEHIND_SURNAMES).source,
  String.raw`(?<!(?<!\p{L})\p{L}${anyOf(TITLES_BEHIND_SURNAMES)}(?!\p{L}))`,
);

const CAUSE_START = anyOf(TITLE_STEMS + CAUSE_STARTS);
const CASE_END = anyOf(CASE_ENDS);
/** Matches the rest of a cause of action or crime, but no organisation, no 与, and no person behind a comma. */
const REST_OF_CAUSE = String.raw`(?:(?!${ORGANISATION_END}|(?<!赠)与)\p{L}|、(?!${SURNAME}|${CASE_END})){0,15}`;
/**
 * Matches a cause of action, the name of a court document, or a crime behind a name: 生命权、健康权纠纷, 一审民事判决书,
 * 张三盗窃罪. A crime that stands alone isn't matched: the user may want to mask it. Also matches the 案 of 张三案.
 */
const CASE = createPattern(
  `(?:[因的]?(?:${CAUSE_START}${REST_OF_CAUSE})?${CASE_END}`,
  String.raw`|(?<=\p{L}{2})(?<!(?<!\p{L})因?${CAUSE_START})${CAUSE_START}{1,2}${REST_OF_CAUSE}[罪案]`,
  String.raw`|(?<=(?<!\p{L})${PERSON})案(?!\p{L}))`,
  NOT_BEFORE_ORGANISATION_TAIL,
);

/** Matches 和 and similar words behind the name of a person or an organisation. */
const BEHIND_NAME = createPattern(
  String.raw`(?<=(?<!\p{L})${PERSON}|${ORGANISATION_END}|[）)\w])`,
  String.raw`${NOT_BEFORE_END_OF_NAME}因?${anyOf(WORDS_BEHIND_NAMES)}(?=\p{L}{2})`,
);
/**
 * Matches 与, but not in 上海与德公司. Matches 和 only if a short name follows: many names contain it. Also matches the
 * place before 张三 in 远山公司张三, and the places between the names in 张伟李强王芳.
 */
const BEFORE_NAME = createPattern(
  String.raw`(?<=\p{L}{2})(?<!(?<!\p{L})${anyOf(PLACES)})${NOT_BEFORE_END_OF_NAME}`,
  String.raw`因?(?:与(?=\p{L}{2})|[和及跟为](?=${LAST_SHORT_NAME}))`,
  String.raw`|(?<=\p{L}{2}${ORGANISATION_END})(?=${SURNAME})(?=${LAST_SHORT_NAME})`,
  String.raw`|(?<=(?<!\p{L})(?:${PERSON}){1,2})(?=(?:${PERSON}){1,2}(?!\p{L}))`,
);
/** Numbers of one or two digits are common, too: most of them only number a list. */
const COMMON_WORD = createPattern(
  anyOf(TITLE_STEMS + TITLES_BEHIND_SURNAMES + TITLES + COMMON),
  String.raw`|^\d{1,2}$`,
);

/** A word consists of letters, digits and the punctuation in these examples. */
const WORD_PARTS = [
  // Letters, digits, and the punctuation inside names and addresses: 买买提·吐尔逊, 浙A·12345, a-b_c@163.com.
  String.raw`[\p{L}\p{M}\p{Nd}]|(?<=\p{L})[·•](?=\p{L})|(?<=\w)[-.@&'’_·•](?=\w)`,
  // Commas and spaces inside numbers, and the spaces around a house number: 50,000, 138 0013 8000, 建国路 88 号.
  String.raw`(?<=\d)[ ,](?=\d{3,4}(?!\d)|号)|(?<=\p{L}) (?=\d{1,4} 号)`,
  // Spaces and brackets inside names in Latin letters: Li Na, ABC (China) Co., Ltd.
  String.raw`(?<=[a-z])(?:\.,?| \([a-z ]+\))? (?=[a-z])|(?<=Ltd|Inc)\.`,
  // Brackets inside names of companies and case numbers: 远山（北京）有限公司, 远山中心（有限合伙）, （2024）京01民初1号.
  String.raw`[（(](?:\p{L}{2,6}|\d{4})[）)](?=\p{L})|[（(]\p{L}{2,4}合伙[）)]`,
];
const WORD = new RegExp(`(?:${WORD_PARTS.join('|')})+`, 'giu');

/** Returns each word once. If the words are joined by Chinese commas and passed in again, the result is the same. */
export function wordsOf(list: string | readonly string[]): string[] {
  const entries = [list].flat().flatMap((entry) => entry.split('，').map((part) => part.trim()));
  const text = entries
    .join('\n')
    // Join characters that are spaced out: 张　三, 法 定 代 表 人.
    .replace(/(?<=(?<!\p{L})\p{Script=Han})[ \u00a0\u3000]+(?=\p{Script=Han}(?!\p{L}))/gu, '')
    // In 原告张先生, 原告 must go first: it would hide that 张 is a surname.
    .replace(TITLE, '、')
    // Separate the names in 张三诉远山公司 and 对方是李四. But leave 诉讼 and 起诉状.
    .replace(/(?<=[\p{L}）)]{2})[起上申反]?诉(?![讼状])|以及|[是叫把]/gu, '、')
    .replace(BEHIND_NAME, '、')
    .replace(CASE, '、')
    .replace(BEFORE_NAME, '、')
    .replace(TITLE_WITHOUT_SURNAME, '、')
    // Leave out 住 before an address, 系 before a name, 于 and 生 beside a date, and 等 after a list: 张三、李四等5人.
    .replace(/(?<!\p{L})(?:[现均]?住|均?系(?!统)|与)|于(?=\d)|(?<=\d日)生/gu, '、')
    .replace(/等(?:.{0,3}人)?(?:[和与诉]|(?!\p{L}))/gu, '、')
    // Separate a long number from the characters beside it: 张三13800138000, 护照号E12345678.
    .replace(/(?<=\p{Script=Han})(?=[A-Z]?\d{7})|(?<=\d{7}|[初终]\d{1,6}号)(?=\p{Script=Han})/gu, '、');
  const words = [...new Set(text.match(WORD))].filter((word) => word.replace(COMMON_WORD, '') !== '');
  // A single character would be masked in every word of a document. So it counts only if it is an entry of its own.
  return words.filter((word) => word.length > 1 || entries.includes(word));
}
