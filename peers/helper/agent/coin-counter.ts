/** The script of the coin counter, built from what the user has asked for so far. */

export interface CounterLook {
  colour: string;
  bounce: boolean;
}

const COLOURS: Readonly<Record<string, string>> = {
  gold: '246, 196, 72',
  yellow: '250, 220, 90',
  orange: '240, 140, 60',
  red: '226, 84, 78',
  pink: '240, 130, 180',
  purple: '160, 112, 226',
  blue: '92, 150, 240',
  teal: '82, 206, 186',
  green: '104, 190, 110',
  white: '255, 255, 255',
};

const BOUNCE = `
local function bounce()
	label.TextSize = 40
	TweenService:Create(label, TweenInfo.new(0.35, Enum.EasingStyle.Back), { TextSize = 28 }):Play()
end
`;

/** What the words ask for, over what an earlier script already does. */
export function readLook(words: string, earlierScript: string): CounterLook {
  const named = Object.keys(COLOURS).findLast((colour) => new RegExp(`\\b${colour}\\b`, 'i').test(words));
  const [, earlier] = /-- Colour: (\w+)/.exec(earlierScript) ?? [];
  return {
    colour: named ?? earlier ?? 'gold',
    bounce: /bounc|pop|animat/i.test(words) || earlierScript.includes('bounce()'),
  };
}

export function counterScript({ colour, bounce }: CounterLook): string {
  return `-- Shows the player's coins in the corner of the screen.
-- Colour: ${colour}
local Players = game:GetService("Players")
${bounce ? 'local TweenService = game:GetService("TweenService")\n' : ''}
local player = Players.LocalPlayer

local gui = Instance.new("ScreenGui")
gui.Name = "CoinCounter"
gui.ResetOnSpawn = false

local label = Instance.new("TextLabel")
label.AnchorPoint = Vector2.new(1, 0)
label.Position = UDim2.new(1, -16, 0, 16)
label.Size = UDim2.fromOffset(160, 44)
label.BackgroundTransparency = 1
label.Font = Enum.Font.GothamBold
label.TextSize = 28
label.TextXAlignment = Enum.TextXAlignment.Right
label.TextColor3 = Color3.fromRGB(${COLOURS[colour] ?? COLOURS.gold})
label.Parent = gui
gui.Parent = player:WaitForChild("PlayerGui")
${bounce ? BOUNCE : ''}
local function update()
	label.Text = (player:GetAttribute("Coins") or 0) .. " coins"
${bounce ? '\tbounce()\n' : ''}end

player:GetAttributeChangedSignal("Coins"):Connect(update)
update()
`;
}

export const LEADERBOARD_ANCHOR = '	leaderstats.Parent = player\n';

export const LEADERBOARD_COINS = `	local coins = Instance.new("IntValue")
	coins.Name = "Coins"
	coins.Parent = leaderstats
	player:GetAttributeChangedSignal("Coins"):Connect(function()
		coins.Value = player:GetAttribute("Coins")
	end)

`;
