/** A small obby with coins. `Checkpoints` sends players back to the first pad, which the agent can find and mend. */

const GAME_CONFIG = `-- Numbers that designers change. Every other script reads them from here.
return {
	CoinValue = 5,
	CoinRespawnSeconds = 12,
	StageCount = 14,
	WalkSpeed = 18,
	SprintSpeed = 27,
}
`;

const LEADERSTATS = `-- Gives every player the values that the leaderboard shows.
local Players = game:GetService("Players")

local function onPlayerAdded(player)
	local leaderstats = Instance.new("Folder")
	leaderstats.Name = "leaderstats"

	local stage = Instance.new("IntValue")
	stage.Name = "Stage"
	stage.Value = 1
	stage.Parent = leaderstats

	leaderstats.Parent = player
end

Players.PlayerAdded:Connect(onPlayerAdded)
for _, player in Players:GetPlayers() do
	onPlayerAdded(player)
end
`;

const CHECKPOINTS = `-- Remembers the furthest pad that a player has touched.
local Players = game:GetService("Players")

local pads = workspace.Course.Pads:GetChildren()
table.sort(pads, function(a, b)
	return tonumber(a.Name) < tonumber(b.Name)
end)

local function onTouched(pad, hit)
	local player = Players:GetPlayerFromCharacter(hit.Parent)
	if not player then
		return
	end
	local stage = player.leaderstats.Stage
	stage.Value = math.max(stage.Value, tonumber(pad.Name))
end

for _, pad in pads do
	pad.Touched:Connect(function(hit)
		onTouched(pad, hit)
	end)
end

Players.PlayerAdded:Connect(function(player)
	player.CharacterAdded:Connect(function(character)
		local stage = player:WaitForChild("leaderstats").Stage.Value
		local root = character:WaitForChild("HumanoidRootPart")
		root.CFrame = pads[1].CFrame + Vector3.new(0, 4, 0)
		print(player.Name .. " starts at stage " .. stage)
	end)
end)
`;

const COINS = `-- Coins along the course: a touch collects one, and it comes back after a while.
local Players = game:GetService("Players")
local ReplicatedStorage = game:GetService("ReplicatedStorage")

local GameConfig = require(ReplicatedStorage.GameConfig)

local function collect(coin, player)
	coin.CanTouch = false
	coin.Transparency = 1
	player:SetAttribute("Coins", (player:GetAttribute("Coins") or 0) + GameConfig.CoinValue)
	task.wait(GameConfig.CoinRespawnSeconds)
	coin.Transparency = 0
	coin.CanTouch = true
end

for _, coin in workspace.Course.Coins:GetChildren() do
	coin.Touched:Connect(function(hit)
		local player = Players:GetPlayerFromCharacter(hit.Parent)
		if player then
			collect(coin, player)
		end
	end)
end
`;

const SPRINT = `-- Hold Shift to run.
local Players = game:GetService("Players")
local ReplicatedStorage = game:GetService("ReplicatedStorage")
local UserInputService = game:GetService("UserInputService")

local GameConfig = require(ReplicatedStorage.GameConfig)

local function setSpeed(speed)
	local character = Players.LocalPlayer.Character
	local humanoid = character and character:FindFirstChildOfClass("Humanoid")
	if humanoid then
		humanoid.WalkSpeed = speed
	end
end

UserInputService.InputBegan:Connect(function(input, handled)
	if not handled and input.KeyCode == Enum.KeyCode.LeftShift then
		setSpeed(GameConfig.SprintSpeed)
	end
end)

UserInputService.InputEnded:Connect(function(input)
	if input.KeyCode == Enum.KeyCode.LeftShift then
		setSpeed(GameConfig.WalkSpeed)
	end
end)
`;

export const SAMPLE_SCRIPTS: Readonly<Record<string, string>> = {
  'ReplicatedStorage/GameConfig.luau': GAME_CONFIG,
  'ServerScriptService/Leaderstats.server.luau': LEADERSTATS,
  'ServerScriptService/Checkpoints.server.luau': CHECKPOINTS,
  'ServerScriptService/Coins.server.luau': COINS,
  'StarterPlayer/StarterPlayerScripts/Sprint.client.luau': SPRINT,
};
